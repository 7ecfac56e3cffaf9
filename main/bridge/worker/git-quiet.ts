import { lstatSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { BridgeError } from "../context.ts";
import { isDataless } from "./entry-status.ts";

const markNames = ["index.lock", "HEAD.lock", "rebase-merge", "rebase-apply"];
/** What is older was left behind. */
const leftBehindMs = 15_000;
const lookMs = 120;

/** Waits while git is in the middle of something in the folder, so that nobody sees half of it. */
export function waitForGitQuiescence(root: string, longestMs = 1800): void {
  const folder = gitFolderOf(root);
  if (folder === undefined) return;
  const end = Date.now() + longestMs;
  while (markNames.some((name) => isRecent(join(folder, name))) && Date.now() < end) {
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, lookMs);
  }
}

function isRecent(path: string): boolean {
  const status = lstatSync(path, { throwIfNoEntry: false });
  return status !== undefined && Date.now() - status.mtimeMs < leftBehindMs;
}

function gitFolderOf(root: string): string | undefined {
  const path = join(root, ".git");
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status || status.isSymbolicLink()) return undefined;
  if (isDataless(path, status)) throw new BridgeError("unhydrated_files");
  if (status.isDirectory()) return path;
  // A further working tree, or a part of another repository, names its folder in a file.
  if (!status.isFile() || status.size >= 4096) return undefined;
  const [, folder] = /^gitdir:(.*)$/m.exec(readFileSync(path, "utf8")) ?? [];
  return folder && resolve(root, folder.trim());
}
