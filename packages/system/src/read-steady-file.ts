import { constants, type Stats } from "node:fs";
import { open } from "node:fs/promises";
import { UnsafeFileError } from "./read-file.ts";

export interface SteadyReadOptions {
  maximumBytes: number;
  /** Gives the real path of what may be read, or throws. Asked again once the file is open. */
  allowed: (path: string) => string;
  signal?: AbortSignal | undefined;
  /** Gives the beginning of what is larger, such as a log, which may grow meanwhile. */
  mayCut?: boolean;
  /** Asked for room, in bytes, before anything is read. */
  mayRead?: (bytes: number) => boolean;
}

const portion = 4 * 1024 * 1024;
// Without O_NONBLOCK, opening a pipe that took the file's place would wait for a writer for ever.
const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/**
 * Reads a file whole, or its beginning, without holding up the program. A file that changes meanwhile, or whose place on the
 * way to it is taken by another, is refused.
 */
export async function readSteadyFile(path: string, options: SteadyReadOptions): Promise<Buffer> {
  const { maximumBytes, allowed, signal, mayCut = false } = options;
  const real = allowed(path);
  const file = await open(real, flags);
  try {
    const before = await file.stat();
    if (!before.isFile()) throw new UnsafeFileError(real, "not a regular file");
    const isCut = before.size > maximumBytes;
    const hasRoom = options.mayRead?.(Math.min(before.size, maximumBytes)) ?? true;
    if ((isCut && !mayCut) || !hasRoom) throw new UnsafeFileError(real, "too large");
    if (allowed(path) !== real) throw new UnsafeFileError(real, "changed");
    const bytes = Buffer.allocUnsafe(Math.min(before.size, maximumBytes));
    let length = 0;
    while (length < bytes.length) {
      signal?.throwIfAborted();
      const size = Math.min(portion, bytes.length - length);
      const { bytesRead } = await file.read(bytes, length, size, length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    if (length < bytes.length || (!isCut && !isSame(before, await file.stat()))) {
      throw new UnsafeFileError(real, "changed");
    }
    return bytes;
  } finally {
    await file.close();
  }
}

function isSame(a: Stats, b: Stats): boolean {
  return a.size === b.size && a.mtimeMs === b.mtimeMs && a.ino === b.ino;
}
