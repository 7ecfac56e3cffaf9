import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { git } from "./git.ts";

/** Settings that name programs which git, or the LFS that most have beside it, starts even when it only looks. */
const programSetting =
  /^(?:filter\..*\.(?:clean|smudge|process)|lfs\.extension\..*\.clean|diff\.(?:external|.*\.(?:command|textconv))|gpg\..*(?:program|defaultkeycommand))$/i;
/** What `git lfs install` writes into ordinary repositories. That program is the user's own. */
const lfsCommand = /^git-lfs (?:clean -- %f|smudge -- %f|filter-process)$/;

/** Those that it starts when it connects to where a repository came from. */
const connectionSetting =
  /^(?:core\.(?:sshcommand|gitproxy|askpass|alternaterefscommand)|credential\..*helper|remote\..*\.(?:uploadpack|vcs)|protocol\..*)$/i;
/** Git then fetches what is missing whenever it is needed. */
const partialClone = /^(?:extensions\.partialclone|remote\..*\.promisor)$/i;

/**
 * Whether git, asked about the folder, would start programs that the folder itself brings: its settings are as
 * foreign as its files. What the user has set for all repositories doesn't count.
 */
export async function bringsGitPrograms(folder: string, connects = false): Promise<boolean> {
  const folders = new Set([folder]);
  for (const place of folders) {
    const settings = await ownSettings(place);
    const fetches = settings.some(({ name }) => partialClone.test(name));
    const namesProgram = settings.some(
      ({ name, value }) =>
        (programSetting.test(name) && !lfsCommand.test(value)) ||
        ((connects || fetches) && connectionSetting.test(name)),
    );
    if (namesProgram) return true;
    const top = (await git(place, "rev-parse", "--show-toplevel").catch(() => "")).trimEnd();
    if (!top) continue;
    if (await hasHook(top, fetches)) return true;
    for (const submodule of await submodulesOf(top)) folders.add(submodule);
  }
  return false;
}

/** What the repository itself sets. */
async function ownSettings(folder: string): Promise<{ name: string; value: string }[]> {
  const listed = await git(folder, "config", "--list", "--show-scope", "-z");
  const settings = listed.matchAll(/(\w+)\0([^\0\n]*)\n?([^\0]*)\0/g);
  return [...settings].flatMap(([, scope = "", name = "", value = ""]) =>
    /^(?:local|worktree)$/.test(scope) ? { name, value } : [],
  );
}

/** The only ones that git runs when it looks: it then also notes what it has seen. Many folders have others. */
async function hasHook(top: string, fetches: boolean): Promise<boolean> {
  const folder = (await git(top, "rev-parse", "--git-path", "hooks")).trimEnd();
  const hooks = ["post-index-change", ...(fetches ? ["reference-transaction"] : [])];
  return hooks.some((hook) => existsSync(resolve(top, folder, hook)));
}

/** Git looks into these, too, and obeys the settings of each. */
async function submodulesOf(top: string): Promise<string[]> {
  const entries = await git(top, "ls-files", "--stage", "-z");
  return [...entries.matchAll(/(?<=^|\0)160000 [^\t]*\t([^\0]*)/g)]
    .map(([, path = ""]) => resolve(top, path))
    .filter((path) => existsSync(resolve(path, ".git")));
}
