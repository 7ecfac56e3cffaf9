import { existsSync, readdirSync, renameSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { NpmOrigin } from "./installation.ts";

/**
 * While npm replaces a package, the old one and its command lie beside their places under hidden names. Killed
 * there, it leaves half a package, and refuses to install it ever again. This puts the old one back.
 */
export function putBackRetired({ packageRoot }: NpmOrigin, launcher: string): void {
  for (const path of [packageRoot, launcher]) {
    const [newest, ...older] = retiredBeside(path);
    if (newest === undefined) continue;
    rmSync(path, { recursive: true, force: true });
    renameSync(newest, path);
    for (const other of older) rmSync(other, { recursive: true, force: true });
  }
}

/** What npm has put aside for a path and neither removed nor put back. */
export function retiredBeside(path: string): string[] {
  const folder = dirname(path);
  const start = `.${basename(path)}-`;
  if (!existsSync(folder)) return [];
  return readdirSync(folder)
    .filter((name) => name.startsWith(start) && /^\w{8}$/.test(name.slice(start.length)))
    .map((name) => join(folder, name));
}
