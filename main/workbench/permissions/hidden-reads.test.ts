import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { readsElsewhereUnseen } from "./hidden-reads.ts";

const root = realpathSync(mkdtempSync(join(tmpdir(), "zundra-reads-")));
afterAll(() => rmSync(root, { recursive: true }));
const project = join(root, "project");
mkdirSync(join(project, "src/deep"), { recursive: true });
mkdirSync(join(root, "keys"));
const key = join(root, "keys/key");
writeFileSync(key, "");
writeFileSync(join(project, "a.txt"), "");
symlinkSync(join(root, "keys"), join(project, "notes"));
symlinkSync(key, join(project, "src/deep/note"));
symlinkSync(join(project, "src"), join(project, "lib"));

test.each([
  ["wc --files0-from=KEY", true],
  ["git blame --ignore-revs-file KEY a.txt", true],
  ["strings @KEY", true],
  ["wc --files0-from=a.txt", false],
  ["cat n*/key", true],
  ["cat l*/d?ep/no[t]e", true],
  ["cd src && cat deep/n*", true],
  ["cat n*/../key | head", false],
  ["cat n*/../keys/key", true],
  ["cat *.txt lib/*", false],
  ["grep -rn 'n*/key' src", false],
  ["grep -Rn key", true],
  ["rg --follow key src", true],
  ["grep -R key src/*.ts lib 2>/dev/null", true],
  ["ls -R", false],
])("whether %s reads elsewhere, though it doesn't look so: %s", async (command, isHidden) => {
  const line = command.replace("KEY", key);
  expect(await readsElsewhereUnseen(line, project, [project])).toBe(isHidden);
});
