import type { FileHandle } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";

/** Writes all of `bytes` at its place, however little the system takes at a time. */
export async function writeAt(
  file: FileHandle,
  bytes: Uint8Array,
  position: number,
  signal: AbortSignal,
): Promise<void> {
  for (let done = 0; done < bytes.length;) {
    signal.throwIfAborted();
    const { bytesWritten } = await file.write(bytes, done, bytes.length - done, position + done);
    if (bytesWritten === 0) throw new Error("The agent archive could not be written.");
    done += bytesWritten;
  }
}

export interface ByteRange {
  start: number;
  /** The last byte, as in a `Range` header. */
  end: number;
}

/** Cuts `total` bytes into at most `count` ranges of the same size; the last may be shorter. */
export function byteRanges(total: number, count: number): ByteRange[] {
  const size = Math.ceil(total / count);
  const ranges: ByteRange[] = [];
  for (let start = 0; start < total; start += size) {
    ranges.push({ start, end: Math.min(start + size, total) - 1 });
  }
  return ranges;
}

/** The body as it comes. A broken connection fails with `broken`, a cancellation with its reason. */
export async function* piecesOf(
  response: Response,
  broken: string,
  signal: AbortSignal,
): AsyncGenerator<Uint8Array> {
  try {
    for await (const piece of response.body as ReadableStream<Uint8Array>) {
      signal.throwIfAborted();
      yield piece;
    }
  } catch (cause) {
    signal.throwIfAborted();
    throw new Error(broken, { cause });
  }
}

export type Pause = (milliseconds: number, signal: AbortSignal) => Promise<unknown>;

/**
 * Lets a network that is gone for a moment come back before the next attempt. Fails with the signal's own
 * reason, which may be another failure and no cancellation.
 */
export async function pauseBefore(
  attempt: number,
  signal: AbortSignal,
  pause: Pause = (milliseconds) => sleep(milliseconds, undefined, { signal }),
  firstMs = 250,
): Promise<void> {
  if (attempt > 1) await pause(firstMs * (attempt - 1), signal).catch(() => {});
  signal.throwIfAborted();
}

/** Ends an answer that nobody will read. It may have ended by itself. */
export async function discard(response: Response): Promise<void> {
  await response.body?.cancel().catch(() => {});
}
