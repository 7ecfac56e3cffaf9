import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, relative } from "node:path";
import { expect, test } from "vitest";
import { linkedPackages } from "./packages.ts";

const uses = (...names: string[]) =>
  JSON.stringify({ dependencies: Object.fromEntries(names.map((name) => [name, "*"])) });

test("of a workspace, only the packages that a project names and has installed as links belong to it", () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "zundra-packages-")));
  const scope = join(folder, "work");
  const files = {
    "work/app/package.json": uses("@a/ui", "whole", "outer", "installed", "../private", "missing"),
    "work/ui/package.json": uses("words", "@a/ui"),
    "work/words/package.json": "{",
    "work/unnamed/package.json": "{}",
    "work/private/package.json": "{}",
    "work/node_modules/installed/package.json": "{}",
    "outer/package.json": "{}",
  };
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  const links = {
    "node_modules/@a/ui": "ui",
    "ui/node_modules/words": "words",
    "node_modules/unnamed": "unnamed",
    "node_modules/outer": "../outer",
    "node_modules/whole": ".",
  };
  for (const [link, to] of Object.entries(links)) {
    mkdirSync(dirname(join(scope, link)), { recursive: true });
    symlinkSync(join(scope, to), join(scope, link));
  }
  const found = linkedPackages(join(scope, "app"), scope);
  expect(found.map((path) => relative(scope, path))).toEqual(["ui", "words"]);
  rmSync(folder, { recursive: true });
});
