import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { SkillList } from "./skill-list.ts";

test("the program's skills are found after its folder was moved", () => {
  const folder = mkdtempSync(join(tmpdir(), "zundra-skills-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const before = join(folder, "before");
  const own = join(before, "imported-skills/weeding");
  mkdirSync(own, { recursive: true });
  writeFileSync(join(own, "SKILL.md"), "");
  const foreign = { path: join(folder, "elsewhere/pruning") };
  new SkillList(before, console.error).write([{ path: own, enabled: false }, foreign]);

  const after = join(folder, "after");
  renameSync(before, after);
  const path = join(after, "imported-skills/weeding");
  expect(new SkillList(after, console.error).read()).toEqual([{ path, enabled: false }, foreign]);
});
