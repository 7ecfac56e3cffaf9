import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { bringsGitPrograms } from "./git-programs.ts";
import { git as look } from "./git.ts";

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
  { setting: "filter.lfs.process", value: "git-lfs filter-process", brings: false },
  { setting: "lfs.extension.a.clean", brings: true },
  { setting: "diff.a.textconv", brings: true },
  { setting: "diff.external", brings: true },
  { setting: "diff.renames", brings: false },
  { setting: "core.hooksPath", brings: false },
])(
  "of $setting in a repository: brings programs $brings",
  async ({ setting, value = "true", brings, connects }) => {
    const { outer, inner } = repositories();
    expect(await bringsGitPrograms(outer, connects)).toBe(false);
    git(inner, "config", setting, value);
    expect(await bringsGitPrograms(outer, connects)).toBe(brings);
  },
);

test("a hook that runs when git only looks is such a program; a folder without git has none", async () => {
  const { outer, inner } = repositories();
  writeFileSync(join(outer, ".git/hooks/post-index-change"), "");
  writeFileSync(join(inner, ".git/hooks/reference-transaction"), "");
  expect(await bringsGitPrograms(inner)).toBe(false);
  expect(await bringsGitPrograms(outer)).toBe(true);
  expect(await bringsGitPrograms(tmpdir())).toBe(false);
  // Now a look may fetch what is missing.
  git(inner, "config", "remote.a.promisor", "true");
  expect(await bringsGitPrograms(inner)).toBe(true);
});

test("a repository that was once a part of another starts nothing when that one's history is read", async () => {
  const { outer, inner } = repositories();
  const commit = ["-c", "user.name=a", "-c", "user.email=a", "commit", "-qm", "a"];
  writeFileSync(join(inner, "a"), "");
  git(inner, "add", "a");
  git(inner, ...commit);
  git(outer, "add", "inner");
  git(outer, ...commit);
  git(outer, "rm", "-q", "--cached", "inner");
  git(outer, "config", "diff.submodule", "diff");
  const trace = join(outer, "trace");
  git(inner, "config", "diff.external", `touch ${trace}; true`);
  expect(await bringsGitPrograms(outer)).toBe(false);
  await look(outer, "log", "-p");
  expect(existsSync(trace)).toBe(false);
});
