import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { listSettings, namesProgram, repositorySettings } from "./git-settings.ts";
import { git } from "./git.ts";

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
    const settings = repositorySettings(await git(place, ...listSettings));
    const fetches = settings.some(({ name }) => partialClone.test(name));
    const brings = settings.some(
      (setting) =>
        namesProgram(setting) || ((connects || fetches) && connectionSetting.test(setting.name)),
    );
    if (brings) return true;
    const top = (await git(place, "rev-parse", "--show-toplevel").catch(() => "")).trimEnd();
    if (!top) continue;
    if (await hasHook(top, fetches)) return true;
    for (const submodule of await submodulesOf(top)) folders.add(submodule);
  }
  return false;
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
