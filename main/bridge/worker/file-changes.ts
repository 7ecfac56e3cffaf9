import { randomUUID } from "node:crypto";
import {
  closeSync,
  fchmodSync,
  fstatSync,
  fsyncSync,
  linkSync,
  lstatSync,
  renameSync,
  unlinkSync,
} from "node:fs";
import { reservedPrefix } from "../served-names.ts";
import { BridgeError } from "../context.ts";
import type { Commit } from "./commit.ts";
import { fileIdentity, permissionBits, stampOf } from "./entry-status.ts";
import { copyTo, createFile, hashRegularFileStream, type HashedFile } from "./file-reads.ts";

/*
 * Everything here works on names of the folder in which this process stands. Each change is made beside the old
 * file and takes its place in one step; then it is looked at what was displaced. Killed at any point, old and new
 * are both there, one maybe under a name of ours, which `leftovers.ts` sees to.
 */

/** What has such a name was never whole. */
export const unfinishedStart = `${reservedPrefix}new-`;
export const stagingName = () => `${reservedPrefix}${randomUUID()}.tmp`;
const formerName = () => `${reservedPrefix}conflict-${randomUUID()}`;

const identityOf = (name: string): string | undefined => {
  const status = lstatSync(name, { throwIfNoEntry: false });
  return status && fileIdentity(status);
};

/** Whether what was displaced is what the caller meant to replace. */
type IsExpected = (name: string) => boolean;

const holds = (isExpected: IsExpected, name: string): boolean => {
  try {
    return isExpected(name);
  } catch {
    return false;
  }
};

export interface FileChange {
  /** Of the file as the caller knows it; null when there must be none. */
  expectedHash: string | null;
  /** Permission bits that it must have. */
  expectedMode?: number | undefined;
  /** Where a copy of it is kept. */
  backup?: string | undefined;
  /** The largest file that is replaced. */
  maximumBytes: number;
  mode?: number | undefined;
  /** Writes the new content; without it the file is removed. */
  fill?: ((file: number) => void) | undefined;
}

/** Changes one file if it is as expected. Otherwise it fails with "conflict", and nothing has changed. */
export function changeFile(commit: Commit, name: string, change: FileChange): void {
  const old = lookAt(name, change);
  if (old && change.backup !== undefined) {
    const { sha256 } = copyTo(name, change.backup);
    if (sha256 !== old.sha256) throw new BridgeError("conflict");
  }
  const isOld: IsExpected = (former) => {
    if (!old || identityOf(former) !== fileIdentity(old.status)) return false;
    const { sha256, status } = hashRegularFileStream(former);
    return sha256 === old.sha256 && permissionBits(status) === permissionBits(old.status);
  };
  if (!change.fill) {
    if (old) removeEntry(commit, name, isOld);
    return;
  }

  const mode = change.mode ?? (old ? permissionBits(old.status) : 0o644);
  const unfinished = `${unfinishedStart}${randomUUID()}`;
  const staging = stagingName();
  const file = createFile(unfinished);
  const own = fileIdentity(fstatSync(file));
  try {
    try {
      change.fill(file);
      fchmodSync(file, mode);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    // From here on the name may come to hold the old file.
    renameSync(unfinished, staging);
    if (!old) placeNew(commit, staging, name);
    else if (stampOf(lstatSync(name)) === stampOf(old.status)) {
      replaceEntry(commit, staging, name, isOld);
    } else throw new BridgeError("conflict");
  } finally {
    for (const name of [unfinished, staging]) if (identityOf(name) === own) unlinkSync(name);
  }
}

function lookAt(name: string, change: FileChange): HashedFile | undefined {
  const exists = lstatSync(name, { throwIfNoEntry: false }) !== undefined;
  const old = exists ? hashRegularFileStream(name, change.maximumBytes) : undefined;
  if ((old?.sha256 ?? null) !== change.expectedHash) throw new BridgeError("conflict");
  if (!old) return undefined;
  const hasMode =
    change.expectedMode === undefined ||
    process.platform === "win32" ||
    permissionBits(old.status) === change.expectedMode;
  if (!hasMode) throw new BridgeError("conflict");
  return old;
}

const withoutLinks = new Set(["EPERM", "ENOTSUP", "EOPNOTSUPP", "ENOSYS", "EMLINK", "EXDEV"]);

/** Gives a file its name, where nothing has it. */
function placeNew(commit: Commit, staging: string, name: string): void {
  try {
    linkSync(staging, name);
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code ?? "";
    if (code === "EEXIST") throw new BridgeError("conflict");
    // Some disks give a file one name only.
    if (!withoutLinks.has(code)) throw error;
    commit.exclusive(staging, name);
  }
}

/** Puts `staging` in the place of `name`. What was there is gone if it was expected; else all is as before. */
export function replaceEntry(
  commit: Commit,
  staging: string,
  name: string,
  isExpected: IsExpected,
): void {
  const own = identityOf(staging);
  const former = formerName();
  commit.exchange(staging, name, former);
  if (holds(isExpected, former)) {
    unlinkSync(former);
    return;
  }
  if (identityOf(name) === undefined) commit.exclusive(former, name);
  else if (identityOf(name) === own) {
    const again = formerName();
    commit.exchange(former, name, again);
    // Somebody may have come in between once more: then it is theirs.
    if (identityOf(again) === own) unlinkSync(again);
  }
  throw new BridgeError("conflict");
}

/** Removes an entry if it is the expected one. */
export function removeEntry(commit: Commit, name: string, isExpected: IsExpected): void {
  const former = formerName();
  commit.exclusive(name, former);
  if (holds(isExpected, former)) {
    unlinkSync(former);
    return;
  }
  if (identityOf(name) === undefined) commit.exclusive(former, name);
  throw new BridgeError("conflict");
}
