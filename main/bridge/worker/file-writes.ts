import { createHash } from "node:crypto";
import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  readlinkSync,
  symlinkSync,
} from "node:fs";
import { join } from "node:path";
import { leadsOut, validRelativeLinkTarget } from "@zundra/protocol/paths";
import { BridgeError, type MountGrant } from "../context.ts";
import type { Commit } from "./commit.ts";
import { permissionBits, stampOf } from "./entry-status.ts";
import { changeFile } from "./file-changes.ts";
import { hashOpenFile, smallFileBytes, writeAll } from "./file-reads.ts";
import { waitForGitQuiescence } from "./git-quiet.ts";
import { inParent } from "./mount-folders.ts";

const MiB = 1024 * 1024;
/** The largest file that is replaced without being part of the cloud's folder. */
export const largeFileBytes = 256 * MiB;
const gitWaitMs = 1200;

function expectWritable({ policy }: MountGrant): void {
  if (policy === "bridge-only") throw new BridgeError("scope");
}

/** The bytes of a text that is Base64 and nothing else. */
function decode(data: string): Buffer {
  const bytes = Buffer.from(data, "base64");
  const isExact = bytes.length <= smallFileBytes && bytes.toString("base64") === data;
  if (!isExact) throw new BridgeError("scope");
  return bytes;
}

export interface WriteOrder {
  path: string;
  expectedHash: string | null;
  /** Base64; null removes the file. */
  data: string | null;
  mode?: number | undefined;
  expectedMode?: number | undefined;
  backup?: string | undefined;
}

export function write(
  commit: Commit,
  mount: MountGrant,
  { path, data, ...order }: WriteOrder,
): { sha256: string | null } {
  expectWritable(mount);
  const bytes = data === null ? undefined : decode(data);
  waitForGitQuiescence(mount.root, gitWaitMs);
  const change = (name: string) => {
    const fill = bytes && ((file: number) => writeAll(file, bytes));
    changeFile(commit, name, { ...order, maximumBytes: smallFileBytes, fill });
  };
  inParent(mount, path, change, { create: bytes !== undefined });
  return { sha256: bytes ? createHash("sha256").update(bytes).digest("hex") : null };
}

export interface StagedOrder {
  path: string;
  /** Holds the new content; null removes the file. */
  stagedPath: string | null;
  expectedPrevSha: string | null;
  expectedSize: number;
  expectedSha: string | null;
  mode?: number | undefined;
}

export type StagedResult =
  | { deleted: true }
  | { sha256: string; stamp: string; size: number; mode: number; mtimeMs: number };

/** For files that are too large to be sent. */
export function writeFromFile(commit: Commit, mount: MountGrant, order: StagedOrder): StagedResult {
  const { stagedPath, expectedSize: size } = order;
  const isSized = size > smallFileBytes && size <= largeFileBytes;
  if (stagedPath !== null && !isSized) throw new BridgeError("scope");
  return writeStaged(commit, mount, order, { maximumBytes: largeFileBytes });
}

/** With `secrets`, also reaches what requests may not name. */
export function writeStaged(
  commit: Commit,
  mount: MountGrant,
  { path, stagedPath, expectedPrevSha, expectedSize, expectedSha, mode }: StagedOrder,
  more: { maximumBytes: number; backup?: string; secrets?: boolean },
): StagedResult {
  expectWritable(mount);
  if (stagedPath !== null && expectedSha === null) throw new BridgeError("scope");
  waitForGitQuiescence(mount.root, gitWaitMs);
  const fill =
    stagedPath === null
      ? undefined
      : (file: number) => copyStaged(stagedPath, file, expectedSize, expectedSha);
  const change = (name: string): StagedResult => {
    const { maximumBytes, backup } = more;
    const expectedHash = expectedPrevSha;
    changeFile(commit, name, { expectedHash, mode, maximumBytes, backup, fill });
    if (expectedSha === null || !fill) return { deleted: true };
    const status = lstatSync(name);
    const { size, mtimeMs } = status;
    const stamp = stampOf(status);
    return { sha256: expectedSha, stamp, size, mode: permissionBits(status), mtimeMs };
  };
  return inParent(mount, path, change, { create: fill !== undefined, secrets: more.secrets });
}

/** Copies what was staged only if it is what was announced. */
function copyStaged(path: string, file: number, size: number, sha256: string | null): void {
  const staged = openSync(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    const status = fstatSync(staged);
    const isAnnounced =
      status.isFile() && status.size === size && hashOpenFile(staged, size, file) === sha256;
    if (!isAnnounced) throw new BridgeError("scope");
  } finally {
    closeSync(staged);
  }
}

/** Where a link leads, written as on every system. */
export const linkTarget = (name: string): string => {
  const target = readlinkSync(name);
  return process.platform === "win32" ? target.replaceAll("\\", "/") : target;
};

/** Makes a link at a name that nothing has yet. */
export function makeLink(target: string, name: string): void {
  try {
    symlinkSync(process.platform === "win32" ? target.replaceAll("/", "\\") : target, name);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") throw new BridgeError("conflict");
    throw error;
  }
}

/** Whether a new link stays in the folder, also where its way leads through links that are there. */
export function staysInside({ root }: MountGrant, path: string, target: string): boolean {
  const linkAt = (place: string) => {
    try {
      return linkTarget(join(root, place));
    } catch {
      // Nothing is there, or no link.
      return undefined;
    }
  };
  return validRelativeLinkTarget(path, target) && !leadsOut(path, target, linkAt);
}

export function writeSymlink(
  mount: MountGrant,
  { path, target }: { path: string; target: string },
): { linked: true } {
  expectWritable(mount);
  if (!staysInside(mount, path.normalize("NFC"), target)) throw new BridgeError("scope");
  const link = (name: string) => {
    const status = lstatSync(name, { throwIfNoEntry: false });
    if (!status) makeLink(target, name);
    else if (!status.isSymbolicLink() || linkTarget(name) !== target) {
      throw new BridgeError("conflict");
    }
    return { linked: true } as const;
  };
  return inParent(mount, path, link, { create: true });
}
