import { lstatSync, mkdirSync, realpathSync } from "node:fs";
import { join, resolve } from "node:path";
import { modeBits, WindowsAccessLists, type FolderAccess } from "./folder-access.ts";

const folderName = /^(?!\.{1,2}$)[\w.-]+$/;

/** Makes and judges folders that only their owner can reach. */
export function privateFolders(access: FolderAccess) {
  function secureRuntimeDirectory(path: string): void {
    // Resolved, since a slash at the end would lead through a link.
    if (!lstatSync(resolve(path)).isDirectory()) {
      throw new Error("A private Zundra folder was redirected.");
    }
    access.restrict(path);
  }

  function enter(parent: string, name: string): string {
    if (!folderName.test(name)) throw new Error("Invalid private folder.");
    const path = join(parent, name);
    const existing = lstatSync(path, { throwIfNoEntry: false });
    if (existing && !existing.isDirectory()) {
      throw new Error("A private Zundra folder was redirected. Its files were preserved.");
    }
    if (!existing) {
      mkdirSync(path, { mode: 0o700 });
      secureRuntimeDirectory(path);
    }
    return path;
  }

  return {
    /**
     * Makes `root` and, one below the other, the folders `names` where they are missing, and gives
     * the real path of the innermost. A link or file in the place of a folder is refused.
     */
    privateRuntimeDirectory: (root: string, names: readonly string[]): string => {
      const existing = lstatSync(resolve(root), { throwIfNoEntry: false });
      if (!existing) mkdirSync(root, { recursive: true, mode: 0o700 });
      secureRuntimeDirectory(root);
      return names.reduce(enter, realpathSync(root));
    },
    /** Refuses a link, and on Windows leaves the folder to its owner alone. */
    secureRuntimeDirectory,
    /** Whether an entry with this mode can be used by its owner alone. */
    privateFilePermissions: (path: string, mode: number): boolean => access.isPrivate(path, mode),
  };
}

export const { privateRuntimeDirectory, secureRuntimeDirectory, privateFilePermissions } =
  privateFolders(process.platform === "win32" ? new WindowsAccessLists() : modeBits);
