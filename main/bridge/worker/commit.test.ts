import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { programFolder } from "@zundra/system/program-folder";
import { expect, onTestFinished, test } from "vitest";
import { commitWith } from "./commit.ts";

const texts = () => readdirSync(".").map((name) => [name, readFileSync(name, "utf8")]);

test.each([
  ["what the build has compiled", programFolder],
  ["perl, where nothing was compiled", "/nowhere"],
])("two files are swapped, and none is moved over another, with %s", (_name, program) => {
  const before = process.cwd();
  const folder = mkdtempSync(join(tmpdir(), "zundra-commit-"));
  process.chdir(folder);
  onTestFinished(() => {
    process.chdir(before);
    rmSync(folder, { recursive: true });
  });
  const commit = commitWith(program);
  for (const name of ["new", "-old"]) writeFileSync(name, name);
  commit.exchange("new", "-old", "former");
  expect(texts()).toEqual([
    ["-old", "new"],
    ["former", "-old"],
  ]);
  expect(() => commit.exclusive("former", "-old")).toThrow("conflict");
  expect(() => commit.exchange("former", "gone", "x")).toThrow("conflict");
  commit.exclusive("former", "free");
  expect(readdirSync(".")).toEqual(["-old", "free"]);
});
