import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { git } from "./git.ts";

/** Settings that name programs which git starts even when it only looks at files and commits. */
const programSetting =
  /^(?:filter\..*\.(?:clean|smudge|process)|diff\.(?:external|.*\.(?:command|textconv))|gpg\..*(?:program|defaultkeycommand))$/i;

/** Those that it starts when it connects to where a repository came from. */
const connectionSetting =
  /^(?:core\.(?:sshcommand|gitproxy|askpass)|credential\..*helper|remote\..*\.(?:uploadpack|vcs)|protocol\..*)$/i;
/** Git then fetches what is missing whenever it is needed. */
const partialClone = /^(?:extensions\.partialclone|remote\..*\.promisor)$/i;

/**
 * Whether git, asked about the folder, would start programs that the folder itself brings: its settings are as
 * foreign as its files. What the user has set for all repositories doesn't count.
 */
export async function bringsGitPrograms(folder: string, connects = false): Promise<boolean> {
  const folders = new Set([folder]);
  for (const place of folders) {
    if (await namesPrograms(place, connects)) return true;
    const top = (await git(place, "rev-parse", "--show-toplevel").catch(() => "")).trimEnd();
    if (!top) continue;
    if (await hasHook(top)) return true;
    for (const submodule of await submodulesOf(top)) folders.add(submodule);
  }
  return false;
}

async function namesPrograms(folder: string, connects: boolean): Promise<boolean> {
  const listed = await git(folder, "config", "--list", "--show-scope", "--name-only", "-z");
  const settings = [...listed.matchAll(/(\w+)\0([^\0]*)\0/g)];
  const own = settings.flatMap(([, scope = "", name = ""]) =>
    /^(?:local|worktree)$/.test(scope) ? name : [],
  );
  const mayConnect = connects || own.some((name) => partialClone.test(name));
  return own.some(
    (name) => programSetting.test(name) || (mayConnect && connectionSetting.test(name)),
  );
}

/** The only one that git runs when it looks: it then also notes what it has seen. Many folders have others. */
async function hasHook(top: string): Promise<boolean> {
  const path = await git(top, "rev-parse", "--git-path", "hooks/post-index-change");
  return existsSync(resolve(top, path.trimEnd()));
}

/** Git looks into these, too, and obeys the settings of each. */
async function submodulesOf(top: string): Promise<string[]> {
  const entries = (await git(top, "ls-files", "--stage", "-z")).split("\0");
  const paths = entries.flatMap((entry) => /^160000 [^\t]*\t([^]*)$/.exec(entry)?.[1] ?? []);
  return paths
    .map((path) => resolve(top, path))
    .filter((path) => existsSync(resolve(path, ".git")));
}
