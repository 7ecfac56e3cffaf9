import { chmodSync, lstatSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { programFolder } from "@zundra/system/program-folder";

/** The folder of the built program. The read-only files that it is shipped with lie in `../resources`. */
export const gatewayDistPath = join(programFolder, "dist");

/** Where the program keeps all that is the user's. */
export const appSupport = resolve(process.env.ZUNDRA_HOME || join(homedir(), ".zundra"));

/** In there, what belongs to the windows: the profile of the browser that shows them, and more. */
export const shellDataFolder = join(appSupport, "chromium");

/** Beside that folder, so that only one program at a time gets to open it. */
export const zundraHomeLockDirectory = `${appSupport}.lock`;

/** Makes the folder, and leaves it to its owner alone. Refuses a link and somebody else's folder. */
export function prepareZundraHome(folder = appSupport): void {
  privateRuntimeDirectory(folder, []);
  if (process.platform === "win32") return;
  const { uid, mode } = lstatSync(folder);
  if (uid !== process.getuid?.()) throw new Error(`${folder} belongs to another user.`);
  if ((mode & 0o077) !== 0) chmodSync(folder, 0o700);
}
