import { lstatSync, readdirSync, type Stats, unlinkSync } from "node:fs";
import { join } from "node:path";
import { BridgeError, type MountGrant } from "../context.ts";
import { unfinishedStart } from "./file-changes.ts";
import { hashRegularFileStream } from "./file-reads.ts";
import { here, inRoot, inside } from "./mount-folders.ts";

const leftover = /^\.zundra-(?:(?:conflict|new)-[0-9a-f-]{36}|[0-9a-f-]{36}\.tmp)$/;
/** Nothing is changed there. */
const unvisited = new Set([".git", "node_modules"]);

export interface LeftoverOrder {
  /** Holds copies of what was replaced in this folder. */
  backups: string;
  /** In milliseconds. What is younger belongs to a change that is being made. */
  before: number;
}

/**
 * Removes what killed changes have left, if its bytes also exist elsewhere: in a file beside it, or in a copy. What
 * is there only once may be the user's own, and stays.
 */
export function removeLeftovers(mount: MountGrant, { backups, before }: LeftoverOrder): number {
  let removed = 0;
  let copies: SizedFile[] | undefined;
  const visit = () => {
    const folder = here();
    const entries = readdirSync(".", { withFileTypes: true });
    for (const { name } of entries.filter((entry) => leftover.test(entry.name))) {
      const status = lstatSync(name);
      if (status.ctimeMs >= before) continue;
      // Each merge of a shared folder has a place of its own for what it replaces.
      copies ??= [backups, ...foldersIn(backups)].flatMap(filesIn);
      const others = [...filesIn(".").filter((file) => !leftover.test(file.name)), ...copies];
      if (!isSpare(name, status, others)) continue;
      unlinkSync(name);
      removed += 1;
    }
    for (const entry of entries) {
      if (!entry.isDirectory() || unvisited.has(entry.name)) continue;
      tryTo(() => inside(mount.root, entry.name, visit));
      if (here() !== folder) throw new BridgeError("scope");
    }
  };
  inRoot(mount, visit);
  return removed;
}

interface SizedFile {
  name: string;
  path: string;
  size: number;
}

function foldersIn(folder: string): string[] {
  const entries = readdirSync(folder, { withFileTypes: true });
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
}

function filesIn(folder: string): SizedFile[] {
  const files: SizedFile[] = [];
  tryTo(() => {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      if (!entry.isFile()) continue;
      const path = join(folder, entry.name);
      files.push({ name: entry.name, path, size: lstatSync(path).size });
    }
  });
  return files;
}

/** Whether nobody would miss it. */
function isSpare(name: string, status: Stats, others: readonly SizedFile[]): boolean {
  if (name.startsWith(unfinishedStart)) return true;
  // Of each link that is replaced, a copy is kept.
  if (status.isSymbolicLink()) return true;
  if (!status.isFile()) return false;
  if (status.size === 0) return true;
  const alike = others.filter(({ size }) => size === status.size);
  if (alike.length === 0) return false;
  const { sha256 } = hashRegularFileStream(name);
  return alike.some(({ path }) => hashRegularFileStream(path).sha256 === sha256);
}

/** What can't be read now is looked at again the next time. */
function tryTo(work: () => void): void {
  try {
    work();
  } catch {
    // It changed or went meanwhile.
  }
}
