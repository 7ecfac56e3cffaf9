import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { writePrivateFile } from "./private-file.ts";

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "zundra-private-file-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

it("replaces a private file whole, whatever an interrupted write left beside it", () => {
  const folder = join(temporaryFolder(), "new", "folder");
  const path = join(folder, "session.json");
  writePrivateFile(path, "a long first text");
  writeFileSync(`${path}.tmp`, "half a te", { mode: 0o644 });
  writePrivateFile(path, "second");
  expect(readFileSync(path, "utf8")).toBe("second");
  expect(readdirSync(folder)).toEqual(["session.json"]);
  expect([path, folder].map((entry) => statSync(entry).mode & 0o777)).toEqual([0o600, 0o700]);
});

it("writes nothing through a linked folder", () => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, "real"));
  symlinkSync("real", join(folder, "link"));
  expect(() => writePrivateFile(join(folder, "link", "session.json"), "text")).toThrow(
    "A private Zundra folder was redirected.",
  );
  expect(readdirSync(join(folder, "real"))).toEqual([]);
});
