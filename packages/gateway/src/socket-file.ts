import { lstatSync, rmSync } from "node:fs";

/** Tells a socket from a later one at the same place; nothing for what is no socket, or not there. */
export function socketIdentity(path: string): string | undefined {
  const found = lstatSync(path, { throwIfNoEntry: false });
  return found?.isSocket() ? `${found.dev}:${found.ino}:${found.mtimeMs}` : undefined;
}

/** Leaves what somebody else has put there since. */
export function removeSocketFile(path: string, identity: string | undefined): void {
  if (identity !== undefined && socketIdentity(path) === identity) rmSync(path);
}
