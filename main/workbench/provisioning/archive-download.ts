import { open, type FileHandle } from "node:fs/promises";
import {
  byteRanges,
  discard,
  pauseBefore,
  piecesOf,
  writeAt,
  type ByteRange,
  type Pause,
} from "./archive-transfer.ts";
import { digestOfFile } from "./file-digest.ts";
import { isRegistryAddress } from "./npm-registry.ts";

export interface ArchiveRequest {
  url: string;
  /** The new file for the archive. It stays after a failure: the caller removes its whole folder. */
  path: string;
  /** The archive's size, where it is known. */
  bytes?: number | undefined;
  /** "sha512-" and the digest in base64. */
  integrity: string;
  signal: AbortSignal;
  fetchImpl?: typeof fetch | undefined;
  /** Called when the percentage has changed, and once at the end. */
  onProgress: (received: number, total: number | undefined) => void;
  /** How many ranges may come at once, at most 8. */
  connections?: number;
  pause?: Pause;
}

const mebibyte = 1024 * 1024;
const maximumBytes = 256 * mebibyte;
const smallestRanged = 8 * mebibyte;
const maximumConnections = 8;
const attempts = 3;
/** With the second, which is twice as long, it outlasts most changes from one network to another. */
const firstPauseMs = 2000;

/**
 * Fetches a package from the registry, in parallel where the server allows it, and proves it against
 * its digest. Gives its size.
 */
export async function downloadRuntimeArchive(request: ArchiveRequest): Promise<number> {
  request.signal.throwIfAborted();
  const file = await open(request.path, "wx", 0o600);
  const transfer = new Transfer(request, file);
  try {
    const received = await transfer.run();
    const digest = await digestOfFile(request.path, "sha512", "base64", request.signal);
    if (`sha512-${digest}` !== request.integrity) {
      throw new Error("The agent archive did not match its pinned integrity.");
    }
    request.onProgress(received, received);
    return received;
  } finally {
    transfer.stop();
    await file.close();
  }
}

class Transfer {
  readonly #request: ArchiveRequest;
  readonly #file: FileHandle;
  readonly #stop = new AbortController();
  readonly #signal: AbortSignal;
  #received = 0;
  #percent = -1;

  constructor(request: ArchiveRequest, file: FileHandle) {
    this.#request = request;
    this.#file = file;
    this.#signal = AbortSignal.any([request.signal, this.#stop.signal]);
  }

  stop(reason?: unknown): void {
    this.#stop.abort(reason);
  }

  async run(): Promise<number> {
    const { connections = maximumConnections, signal } = this.#request;
    const total = this.#request.bytes ?? (await this.#askForSize());
    if (total !== undefined && total > maximumBytes) {
      throw new Error("The agent archive exceeds its download limit.");
    }
    const count =
      total !== undefined && total >= smallestRanged
        ? Math.min(Math.max(connections, 1), maximumConnections)
        : 1;
    const ranges = total !== undefined && count > 1 ? byteRanges(total, count) : [];
    const first = await this.#fetchFirst(ranges[0]);
    if (total !== undefined && ranges.length > 0 && first.status === 206) {
      await this.#receiveRanges(ranges, total, first);
    } else {
      await this.#receiveWhole(first);
    }
    signal.throwIfAborted();
    if (total !== undefined && this.#received !== total) {
      throw new Error("The agent archive size changed.");
    }
    return this.#received;
  }

  /** Only a server that gives ranges tells it, and from others the archive comes in one piece anyway. */
  async #askForSize(): Promise<number | undefined> {
    const response = await this.#fetchFirst({ start: 0, end: 0 });
    await discard(response);
    const [, size] = /^bytes 0-0\/(\d+)$/.exec(response.headers.get("content-range") ?? "") ?? [];
    return size === undefined ? undefined : Number(size);
  }

  /** The answer tells how the rest will come, so that nothing goes on without it. */
  async #fetchFirst(range?: ByteRange): Promise<Response> {
    for (let attempt = 1; ; attempt++) {
      await pauseBefore(attempt, this.#signal, this.#request.pause, firstPauseMs);
      try {
        return await this.#fetch(range);
      } catch (error) {
        const isPassing = error instanceof Error && error.cause !== undefined;
        if (this.#signal.aborted || attempt === attempts || !isPassing) throw error;
      }
    }
  }

  /** Fails with a cause when it may go better in a moment. */
  async #fetch(range?: ByteRange): Promise<Response> {
    const { url, fetchImpl = fetch } = this.#request;
    const headers: Record<string, string> = range
      ? { Range: `bytes=${range.start}-${range.end}` }
      : {};
    const unavailable = "The official agent archive could not be downloaded.";
    const response = await fetchImpl(url, {
      headers,
      credentials: "omit",
      signal: this.#signal,
    }).catch((cause: unknown) => {
      this.#signal.throwIfAborted();
      throw new Error(unavailable, { cause });
    });
    if (!response.ok || !response.body || !isRegistryAddress(response.url || url)) {
      await discard(response);
      const { status } = response;
      throw new Error(unavailable, status >= 500 ? { cause: `Status ${status}` } : undefined);
    }
    return response;
  }

  async #receiveRanges(ranges: ByteRange[], total: number, first: Response): Promise<void> {
    const results = await Promise.allSettled(
      ranges.map((range, index) =>
        this.#receiveRange(range, total, index === 0 ? first : undefined).catch(
          (error: unknown) => {
            this.stop(error);
            throw error;
          },
        ),
      ),
    );
    const failed = results.find((result) => result.status === "rejected");
    if (failed) throw failed.reason;
  }

  async #receiveRange(range: ByteRange, total: number, first?: Response): Promise<void> {
    let { start } = range;
    for (let attempt = 1; ; attempt++) {
      try {
        await pauseBefore(attempt, this.#signal, this.#request.pause, firstPauseMs);
        const rest = { start, end: range.end };
        const response = (attempt === 1 && first) || (await this.#fetch(rest));
        const wanted = `bytes ${start}-${range.end}/${total}`;
        if (response.status !== 206 || response.headers.get("content-range") !== wanted) {
          await discard(response);
          throw new Error("The official archive range changed.");
        }
        const interrupted = "The official archive range was interrupted.";
        for await (const piece of piecesOf(response, interrupted, this.#signal)) {
          if (start + piece.length > range.end + 1) {
            throw new Error("The official archive range exceeds its size.");
          }
          await writeAt(this.#file, piece, start, this.#signal);
          start += piece.length;
          this.#count(piece.length, total);
        }
        if (start <= range.end) throw new Error(interrupted);
        return;
      } catch (error) {
        const complete = start > range.end;
        if (this.#signal.aborted || attempt === attempts || complete) throw error;
      }
    }
  }

  async #receiveWhole(response: Response): Promise<void> {
    const incomplete = "The official archive response was incomplete.";
    if (response.status !== 200) {
      await discard(response);
      throw new Error(incomplete);
    }
    const expected = Number(response.headers.get("content-length")) || this.#request.bytes;
    for await (const piece of piecesOf(response, incomplete, this.#signal)) {
      const position = this.#received;
      this.#count(piece.length, expected);
      await writeAt(this.#file, piece, position, this.#signal);
    }
    if (expected !== undefined && this.#received !== expected) {
      throw new Error("The agent archive size changed.");
    }
  }

  #count(length: number, total: number | undefined): void {
    this.#received += length;
    if (this.#received > maximumBytes) {
      throw new Error("The agent archive exceeds its download limit.");
    }
    const percent = total === undefined ? -1 : Math.floor((this.#received / total) * 100);
    if (percent === this.#percent) return;
    this.#percent = percent;
    this.#request.onProgress(this.#received, total);
  }
}
