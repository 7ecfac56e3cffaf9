/** Settings that name programs which git, or the LFS that most have beside it, starts even when it only looks. */
const programSetting =
  /^(?:filter\..*\.(?:clean|smudge|process)|lfs\.extension\..*\.clean|diff\.(?:external|.*\.(?:command|textconv))|gpg\..*(?:program|defaultkeycommand))$/i;
/** What `git lfs install` writes into ordinary repositories. That program is the user's own. */
const lfsCommand = /^git-lfs (?:clean -- %f|smudge -- %f|filter-process)$/;

export interface GitSetting {
  name: string;
  value: string;
}

/** Whether git, when it looks, would start a program that the setting names. */
export const namesProgram = ({ name, value }: GitSetting): boolean =>
  programSetting.test(name) && !lfsCommand.test(value);

/** Asks for what `repositorySettings` reads. */
export const listSettings = ["config", "--list", "--show-scope", "-z"] as const;

/** What the repository itself sets. What the user has set for all of them doesn't count. */
export function repositorySettings(listed: string): GitSetting[] {
  const settings = listed.matchAll(/(\w+)\0([^\0\n]*)\n?([^\0]*)\0/g);
  return [...settings].flatMap(([, scope = "", name = "", value = ""]) =>
    /^(?:local|worktree)$/.test(scope) ? { name, value } : [],
  );
}
