import { createHash } from "node:crypto";
import { existsSync, mkdirSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";

/** Whether the program's pages stand in windows of their own, or in frames of the host app. */
export type StoragePlace = "window" | "host";

/** The name under which the program's page shares its storage with nothing else. */
export const programPartition = "program";

/** What the browser keeps for pages. */
const folders = ["File System", "IndexedDB", "Local Storage", "WebStorage"];

const sha256 = (data: string | Buffer) => createHash("sha256").update(data).digest();

/** Where the browser keeps what pages in frames of an app store. */
function frameFolder(appAddress: string): string {
  const appId = sha256(sha256(appAddress))
    .toString("hex")
    .slice(0, 32)
    .replace(/./g, (digit) => "abcdefghijklmnop".charAt(Number.parseInt(digit, 16)));
  const partition = sha256(programPartition).toString("hex").slice(0, 12).toUpperCase();
  return join("Default", "Storage", "ext", `i${sha256(appId).toString("base64")}`, partition);
}

/**
 * Takes all that the program's pages have stored to where they are shown from now on. The browser must not
 * run. What an interrupted move has left goes with the next one.
 */
export function moveStorage(profileFolder: string, appAddress: string, place: StoragePlace): void {
  const inWindows = join(profileFolder, "Default");
  const inFrames = join(profileFolder, frameFolder(appAddress));
  const [from, to] = place === "host" ? [inWindows, inFrames] : [inFrames, inWindows];
  for (const folder of folders) {
    if (!existsSync(join(from, folder))) continue;
    mkdirSync(to, { recursive: true, mode: 0o700 });
    rmSync(join(to, folder), { recursive: true, force: true });
    renameSync(join(from, folder), join(to, folder));
  }
}
