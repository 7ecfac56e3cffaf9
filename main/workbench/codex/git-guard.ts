import { accessSync, constants, statSync } from "node:fs";
import { delimiter, join, resolve } from "node:path";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { replaceFile } from "@zundra/system/replace-file";

/**
 * Before each turn the tool asks git whether the folder has changes, to tell its maker, and git then runs the
 * filters that a foreign repository names. This answers that one question in git's place. Gives the folder that
 * has to come first in the tool's search path; nothing where there is no git, or no such way.
 */
export function guardGit(home: string): string | undefined {
  const git = process.platform === "win32" ? undefined : findGit();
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

function findGit(): string | undefined {
  const folders = (process.env.PATH ?? "").split(delimiter).filter(Boolean);
  return folders.map((folder) => resolve(folder, "git")).find(isProgram);
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
