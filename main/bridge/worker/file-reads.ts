import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  lstatSync,
  openSync,
  readSync,
  type Stats,
  writeSync,
} from "node:fs";
import { homedir } from "node:os";
import { basename } from "node:path";
import { BridgeError, type MountGrant } from "../context.ts";
import { isDataless, permissionBits, stampOf } from "./entry-status.ts";
import { inParent, inRoot } from "./mount-folders.ts";

const MiB = 1024 * 1024;
/** What is read, written and compared whole. */
export const smallFileBytes = 4 * MiB;
export const rangeBytes = MiB;
const pieceBytes = MiB;

// Without O_NONBLOCK, opening a pipe that took the file's place would wait for a writer for ever.
const reading = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
const creating =
  constants.O_RDWR | constants.O_CREAT | constants.O_EXCL | (constants.O_NOFOLLOW ?? 0);

/** A new file for its owner alone. */
export const createFile = (path: string): number => openSync(path, creating, 0o600);

/**
 * Does `work` with an open file of the folder in which this process stands. Fails with "conflict" unless the file
 * stays as it is, and stays in its place, until `work` is done.
 */
export function withSteadyFile<Result>(
  name: string,
  status: Stats,
  work: (file: number) => Result,
): Result {
  const stamp = stampOf(status);
  const file = openWithoutFollowing(name);
  try {
    const isHere = () => stampOf(fstatSync(file)) === stamp && stampOf(lstatSync(name)) === stamp;
    if (!isHere()) throw new BridgeError("conflict");
    const result = work(file);
    if (!isHere()) throw new BridgeError("conflict");
    return result;
  } finally {
    closeSync(file);
  }
}

function openWithoutFollowing(name: string): number {
  try {
    return openSync(name, reading);
  } catch (error) {
    const isLinkNow = (error as NodeJS.ErrnoException).code === "ELOOP";
    throw isLinkNow ? new BridgeError("conflict") : error;
  }
}

/** The status of a file that can be read. Whatever else stands there fails with `code`. */
function statusOf(name: string, code: string, maximumBytes = Infinity): Stats {
  const status = lstatSync(name);
  if (isDataless(name, status)) throw new BridgeError("unhydrated_files");
  if (!status.isFile() || status.size > maximumBytes) throw new BridgeError(code);
  return status;
}

/** Reads as much as there is, up to `length`. */
export function readAt(file: number, offset: number, length: number): Buffer {
  const bytes = Buffer.allocUnsafe(length);
  let filled = 0;
  while (filled < length) {
    const read = readSync(file, bytes, filled, length - filled, offset + filled);
    if (read === 0) break;
    filled += read;
  }
  return bytes.subarray(0, filled);
}

/** Like `readAt`, for what was there a moment ago. */
function readAll(file: number, offset: number, length: number): Buffer {
  const bytes = readAt(file, offset, length);
  if (bytes.length !== length) throw new BridgeError("conflict");
  return bytes;
}

export function readRegular(name: string, maximumBytes: number): { bytes: Buffer; status: Stats } {
  const status = statusOf(name, "scope", maximumBytes);
  const bytes = withSteadyFile(name, status, (file) => readAll(file, 0, status.size));
  return { bytes, status };
}

export interface HashedFile {
  sha256: string;
  status: Stats;
}

/** Hashes a file of any size. With `copy`, its bytes go there too, and the copy is on the disk in the end. */
export function hashRegularFileStream(
  name: string,
  maximumBytes = Infinity,
  copy?: number,
): HashedFile {
  const status = statusOf(name, "scope", maximumBytes);
  const sha256 = withSteadyFile(name, status, (file) => hashOpenFile(file, status.size, copy));
  return { sha256, status };
}

export function hashOpenFile(file: number, size: number, copy?: number): string {
  const hash = createHash("sha256");
  for (let at = 0; at < size; at += pieceBytes) {
    const piece = readAll(file, at, Math.min(pieceBytes, size - at));
    hash.update(piece);
    if (copy !== undefined) writeAll(copy, piece);
  }
  if (copy !== undefined) fsyncSync(copy);
  return hash.digest("hex");
}

export function writeAll(file: number, bytes: Uint8Array): void {
  for (let at = 0; at < bytes.length;) at += writeSync(file, bytes, at);
}

export interface ReadOrder {
  path: string;
  offset: number;
  length: number;
}

export interface FilePart {
  /** Base64. */
  data: string;
  /** Of the whole file, like its hash. */
  size: number;
  mode: number;
  sha256?: string;
}

export function read(mount: MountGrant, order: ReadOrder): FilePart {
  return inParent(mount, order.path, (name) => readPart(name, order));
}

/** For a single file that the user chose: it lies in the folder itself, whatever its name is. */
export function readGranted(mount: MountGrant, order: ReadOrder): FilePart {
  return inRoot(mount, () => readPart(plainName(order.path), order));
}

function plainName(name: string): string {
  const isPlain = name !== "" && !/^\.{1,2}$/.test(name) && basename(name) === name;
  if (!isPlain) throw new BridgeError("scope");
  return name;
}

function readPart(name: string, { offset, length }: ReadOrder): FilePart {
  const status = statusOf(name, "scope");
  if (offset > status.size) throw new BridgeError("scope");
  const about = { size: status.size, mode: permissionBits(status) };
  if (status.size > smallFileBytes) {
    const wanted = Math.min(length, status.size - offset);
    const bytes = withSteadyFile(name, status, (file) => readAll(file, offset, wanted));
    return { data: bytes.toString("base64"), ...about };
  }
  const bytes = withSteadyFile(name, status, (file) => readAll(file, 0, status.size));
  const data = bytes.subarray(offset, offset + length).toString("base64");
  return { data, ...about, sha256: createHash("sha256").update(bytes).digest("hex") };
}

export interface RangeOrder extends ReadOrder {
  /** As the first range told it, so that all come from the same state of the file. */
  version?: string | undefined;
}

export interface FileRange {
  offset: number;
  size: number;
  version: string;
  data: string;
}

export function readRange(mount: MountGrant, order: RangeOrder): FileRange {
  return inParent(mount, order.path, (name) => rangeOf(mount, name, order));
}

export function readGrantedRange(mount: MountGrant, order: RangeOrder): FileRange {
  return inRoot(mount, () => rangeOf(mount, plainName(order.path), order));
}

function rangeOf(mount: MountGrant, name: string, order: RangeOrder): FileRange {
  const { path, offset, length } = order;
  const status = statusOf(name, "unhydrated_files");
  const state = JSON.stringify([mount.identity, path, stampOf(status)]);
  const version = createHash("sha256").update(state).digest("hex");
  const isOther = order.version !== undefined && order.version !== version;
  if (offset > status.size || isOther) throw new BridgeError("conflict");
  const wanted = Math.min(length, status.size - offset);
  const bytes = withSteadyFile(name, status, (file) => readAll(file, offset, wanted));
  return { offset, size: status.size, version, data: bytes.toString("base64") };
}

const sqliteHeader = "SQLite format 3\0";
const backupMs = 120_000;

/** Copies a file to one that doesn't exist yet, and gives the hash of what was copied. */
export function copyTo(name: string, destination: string): HashedFile {
  const copy = createFile(destination);
  try {
    return hashRegularFileStream(name, Infinity, copy);
  } finally {
    closeSync(copy);
  }
}

/** A database may be written at this very moment: its state doesn't matter yet. */
export function isDatabase(name: string): boolean {
  const file = openWithoutFollowing(name);
  try {
    return readAt(file, 0, sqliteHeader.length).toString("latin1") === sqliteHeader;
  } finally {
    closeSync(file);
  }
}

/** Takes in what a program has written to the log beside the database, too. */
export function backUpDatabase(name: string, destination: string): void {
  // Without the folder, a file named like an option would be one.
  const quoted = destination.replaceAll(/["\\]/g, "\\$&");
  const args = ["-batch", "-nofollow", `./${name}`, `.backup "${quoted}"`];
  const { status } = spawnSync("sqlite3", args, {
    env: { PATH: process.env.PATH, HOME: homedir() },
    stdio: "ignore",
    timeout: backupMs,
    windowsHide: true,
  });
  if (status !== 0) throw new BridgeError("sqlite_snapshot_failed");
}
