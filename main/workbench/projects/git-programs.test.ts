import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { bringsGitPrograms } from "./git-programs.ts";

const git = (folder: string, ...args: string[]) =>
  execFileSync("git", ["-C", folder, ...args], { stdio: "pipe" });

/** A repository with another one in it, which is a part of it. */
function repositories() {
  const outer = mkdtempSync(join(tmpdir(), "zundra-git-"));
  onTestFinished(() => rmSync(outer, { recursive: true }));
  const inner = join(outer, "inner");
  mkdirSync(inner);
  git(outer, "init", "-q");
  git(inner, "init", "-q");
  git(inner, "-c", "user.name=a", "-c", "user.email=a", "commit", "-qm", "a", "--allow-empty");
  git(outer, "add", "inner");
  return { outer, inner };
}

test.each([
  { setting: "core.sshCommand", brings: false },
  { setting: "core.sshCommand", brings: true, connects: true },
  { setting: "filter.a.b.process", brings: true },
  { setting: "diff.a.textconv", brings: true },
  { setting: "diff.external", brings: true },
  { setting: "diff.renames", brings: false },
  { setting: "core.hooksPath", brings: false },
])(
  "of $setting in a repository: brings programs $brings",
  async ({ setting, brings, connects }) => {
    const { outer, inner } = repositories();
    expect(await bringsGitPrograms(outer, connects)).toBe(false);
    git(inner, "config", setting, "true");
    expect(await bringsGitPrograms(outer, connects)).toBe(brings);
  },
);

test("a hook that runs when git only looks is such a program; a folder without git has none", async () => {
  const { outer } = repositories();
  writeFileSync(join(outer, ".git/hooks/post-index-change"), "");
  expect(await bringsGitPrograms(join(outer, "inner"))).toBe(false);
  expect(await bringsGitPrograms(outer)).toBe(true);
  expect(await bringsGitPrograms(tmpdir())).toBe(false);
});
