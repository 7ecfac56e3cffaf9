import { lstatSync, mkdirSync, mkdtempSync } from "node:fs";
import { readdir, rename, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { secureRuntimeDirectory } from "@zundra/system/private-folders";

/** "zundra-codex-install-1234-x1Y2z3": the work folder of process 1234. */
const stagingName = /^zundra-(?:acp|codex|claude)-install-(\d+)-\w+$/;

/** No preparation takes as long; by then the number of a killed process may belong to another. */
const longestWorkMs = 24 * 60 * 60 * 1000;

/** Names of the work folders that this process is using. */
const inUse = new Set<string>();

/**
 * Gives `work` an empty folder inside `root` and removes it afterwards, whatever happened. Makes
 * the root where it is missing. Folders left by a killed program are removed first.
 */
export async function inStagingFolder<Result>(
  root: string,
  agent: "acp" | "codex" | "claude",
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  mkdirSync(root, { recursive: true, mode: 0o700 });
  secureRuntimeDirectory(root);
  await removeAbandonedStaging(root);
  return inWorkFolder(join(root, `zundra-${agent}-install-`), work);
}

/** Gives `work` a new folder of that name and the process's number, and removes it afterwards. */
export async function inWorkFolder<Result>(
  prefix: string,
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = mkdtempSync(`${prefix}${process.pid}-`);
  inUse.add(basename(folder));
  try {
    return await work(folder);
  } finally {
    await removeFolder(folder);
    inUse.delete(basename(folder));
  }
}

export const removeAbandonedStaging = (root: string): Promise<void> =>
  removeAbandoned(root, stagingName);

/** Removes the work folders whose program was killed before it could do so itself. The names tell its number. */
export async function removeAbandoned(root: string, names: RegExp): Promise<void> {
  for (const name of await readdir(root).catch(() => [])) {
    const owner = names.exec(name)?.[1];
    const folder = join(root, name);
    if (!owner || inUse.has(name)) continue;
    if (Number(owner) === process.pid || !isRunning(Number(owner)) || isOld(folder)) {
      await removeFolder(folder);
    }
  }
}

/** What can't be removed now is tried again by the next preparation. */
async function removeFolder(folder: string): Promise<void> {
  const options = { recursive: true, force: true, maxRetries: 5, retryDelay: 100 };
  await rm(folder, options).catch(() => {});
}

function isOld(folder: string): boolean {
  const { mtimeMs = Infinity } = lstatSync(folder, { throwIfNoEntry: false }) ?? {};
  return Date.now() - mtimeMs > longestWorkMs;
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "ESRCH";
  }
}

/**
 * Moves a finished folder to its place in one step: nobody ever finds half of it, not even after a
 * crash. A folder with anything in it that is there already is kept, and the move fails.
 */
export async function publishFolder(folder: string, destination: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(folder, destination);
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (code === "ENOTEMPTY" || code === "EEXIST") {
        throw new Error("An unknown managed agent directory was preserved.", { cause: error });
      }
      // On Windows a virus scanner may still hold the new files.
      if (process.platform !== "win32" || code !== "EPERM" || attempt === 10) throw error;
      await sleep(attempt * 100);
    }
  }
}
