import { join } from "node:path";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { replaceFile } from "@zundra/system/replace-file";
import { gitProgram } from "../git/git-program.ts";

/**
 * Before each turn the tool asks git whether the folder has changes, to tell its maker, and git then runs the
 * filters that a foreign repository names. This answers that one question in git's place. Gives the folder that
 * has to come first in the tool's search path; nothing where there is no git, or no such way.
 */
export function guardGit(home: string): string | undefined {
  // The tool for Windows starts nothing that isn't a compiled program.
  const git = process.platform === "win32" ? undefined : gitProgram();
  if (!git) return undefined;
  const folder = privateRuntimeDirectory(home, ["guard"]);
  const script = [
    "#!/bin/sh",
    `case "$*" in *core.hooksPath=/dev/null*" status "*) exit 1 ;; esac`,
    `exec '${git.replaceAll("'", String.raw`'\''`)}' "$@"`,
    "",
  ];
  replaceFile(join(folder, "git"), script.join("\n"), { mode: 0o700 });
  return folder;
}
