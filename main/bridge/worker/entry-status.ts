import type { Stats } from "node:fs";
import { desktopPlatform } from "../../platform/desktop-platform.ts";

/** Names an entry across moves, and tells it from another one in its place. */
export function fileIdentity({ dev, ino }: Pick<Stats, "dev" | "ino">): string {
  return `${dev}:${ino}`;
}

/** Two equal ones mean that the entry was neither replaced nor changed in between. */
export function stampOf({ dev, ino, mode, size, ctimeMs, mtimeMs }: Stats): string {
  return `${dev}:${ino}:${mode}:${size}:${ctimeMs}:${mtimeMs}`;
}

export const permissionBits = ({ mode }: Stats): number => mode & 0o777;

/** Whether a cloud drive has the content elsewhere: to read it would fetch it. */
export function isDataless(path: string, status: Stats): boolean {
  // On macOS each question costs a process, and what takes room on the disk is here.
  if (process.platform === "darwin" && status.isFile() && status.blocks > 0) return false;
  return desktopPlatform.isCloudPlaceholder(path, status);
}
