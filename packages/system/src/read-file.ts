import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  readSync,
  type Stats,
} from "node:fs";

export type FileProblem =
  "not a regular file" | "too large" | "several links" | "open to others" | "changed";

/** The file is there but not what may be read; it was left as it is. */
export class UnsafeFileError extends Error {
  override name = "UnsafeFileError";
  readonly path: string;
  readonly problem: FileProblem;

  constructor(path: string, problem: FileProblem) {
    super(`The file ${path} was not read: ${problem}.`);
    this.path = path;
    this.problem = problem;
  }
}

export interface ReadOptions {
  maximumBytes: number;
  /** Refuses a file that other names lead to as well. */
  singleLink?: boolean;
  /** Refuses a file with any permission for group or others. Means nothing on Windows. */
  ownerOnly?: boolean;
}

export interface CheckedFile {
  bytes: Buffer;
  status: Stats;
}

// Without O_NONBLOCK, opening a pipe that took the file's place would wait for a writer for ever.
const readWithoutFollowing =
  constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/**
 * Reads a regular file that is looked at before, while and after it is open: no link is followed,
 * and a file that changes or is exchanged meanwhile is refused. A missing file fails with `ENOENT`.
 */
export function readCheckedFile(path: string, options: ReadOptions): CheckedFile {
  const before = lstatSync(path);
  refuse(path, before, options);
  const file = open(path);
  try {
    const status = fstatSync(file);
    if (!isSame(before, status)) throw new UnsafeFileError(path, "changed");
    const bytes = readBytes(file, status.size);
    if (bytes.length !== status.size || !isSame(status, fstatSync(file))) {
      throw new UnsafeFileError(path, "changed");
    }
    return { bytes, status };
  } finally {
    closeSync(file);
  }
}

function open(path: string): number {
  try {
    return openSync(path, readWithoutFollowing);
  } catch (error) {
    const isLinkNow = (error as NodeJS.ErrnoException).code === "ELOOP";
    throw isLinkNow ? new UnsafeFileError(path, "changed") : error;
  }
}

function refuse(path: string, status: Stats, options: ReadOptions): void {
  const othersMayUseIt = process.platform !== "win32" && (status.mode & 0o077) !== 0;
  if (!status.isFile()) throw new UnsafeFileError(path, "not a regular file");
  if (status.size > options.maximumBytes) throw new UnsafeFileError(path, "too large");
  if (options.singleLink && status.nlink !== 1) throw new UnsafeFileError(path, "several links");
  if (options.ownerOnly && othersMayUseIt) throw new UnsafeFileError(path, "open to others");
}

function isSame(a: Stats, b: Stats): boolean {
  return (
    a.dev === b.dev &&
    a.ino === b.ino &&
    a.size === b.size &&
    a.mtimeMs === b.mtimeMs &&
    a.mode === b.mode
  );
}

function readBytes(file: number, size: number): Buffer {
  const bytes = Buffer.allocUnsafe(size);
  let length = 0;
  while (length < size) {
    const read = readSync(file, bytes, length, size - length, length);
    if (read === 0) break;
    length += read;
  }
  return bytes.subarray(0, length);
}
