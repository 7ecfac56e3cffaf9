import { lstatSync, type Stats } from "node:fs";
import { desktopPlatform } from "../../platform/desktop-platform.ts";

/**
 * Tells an entry from another one in its place, within one piece of work: once an entry is deleted, the next new one may
 * get its number.
 */
export function fileIdentity({ dev, ino }: Pick<Stats, "dev" | "ino">): string {
  return `${dev}:${ino}`;
}

/** Tells a folder from every other one, for as long as its disk stays mounted. */
export function folderIdentity(path: string): string {
  const { dev, ino, birthtimeNs } = lstatSync(path, { bigint: true });
  return `${dev}:${ino}:${birthtimeNs}`;
}

/** What stays of a folder's identity when its disk is mounted anew: the number of a disk is that of its turn. */
export function lastingIdentity(identity: string): { id: string; isSure: boolean } {
  const [, inode = "", birth = "0"] = identity.split(":");
  // Some disks don't keep when a folder was made, and the first folder of each may have the same number.
  return { id: `${inode}:${birth}`, isSure: birth !== "0" };
}

/** Two equal ones mean that the entry was neither replaced nor changed in between. */
export function stampOf({ dev, ino, mode, size, ctimeMs, mtimeMs }: Stats): string {
  return `${dev}:${ino}:${mode}:${size}:${ctimeMs}:${mtimeMs}`;
}

export const permissionBits = ({ mode }: Stats): number => mode & 0o777;

/** Whether a cloud drive has the content elsewhere: to read it would fetch it. */
export function isDataless(path: string, status: Stats): boolean {
  return desktopPlatform.isCloudPlaceholder(path, status);
}
