import { lstatSync } from "node:fs";
import { join } from "node:path";
import { keepAside } from "@zundra/system/damaged-file";
import {
  DamagedJsonError,
  engineFolders,
  engineServersFile,
  privateJson,
} from "./private-files.ts";
import { forgetAllowed, policyFile, settingsFile } from "./session-settings.ts";

/** What the program and the engine keep in a home. */
const files = [
  settingsFile,
  policyFile,
  engineServersFile,
  ".zundra-session.json",
  ".zundra-extensions.json",
  ".zundra-media.json",
  ".zundra-deliverables.json",
  join(engineFolders.config, "hooks.json"),
  join(engineFolders.config, "zundra-customizations/.files.json"),
  join(engineFolders.config, "zundra-customizations/.hooks.json"),
];

/** Puts away what can't be read in a home, so that its chat goes on without that. Gives where it is kept. */
export async function keepDamagedAside(home: string): Promise<string[]> {
  const kept: string[] = [];
  for (const name of files) {
    const path = join(home, name);
    const damage = damageOf(path);
    if (!damage) continue;
    // First: a program that is killed here finds the policy damaged again.
    if (name === policyFile) await forgetAllowed(home);
    kept.push(keepAside(path, damage).keptAs);
  }
  return kept;
}

/** Fails for a file that was redirected: that is no damage, and nobody may go on without it. */
function damageOf(path: string): DamagedJsonError | undefined {
  if (!lstatSync(path, { throwIfNoEntry: false })) return undefined;
  try {
    privateJson(path);
    return undefined;
  } catch (error) {
    if (error instanceof DamagedJsonError) return error;
    throw error;
  }
}
