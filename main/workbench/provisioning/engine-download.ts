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

export interface EngineArchiveRequest {
  url: string;
  totalBytes: number;
  /** The new file for the archive. */
  path: string;
  signal: AbortSignal;
  fetchImpl?: typeof fetch | undefined;
  /** Called when the percentage has risen. */
  onProgress: (percent: number, bytes: number) => void;
  pause?: Pause;
}

const parallelRanges = 8;
const attemptsPerRange = 3;
const maximumWholeArchive = 128 * 1024 * 1024;

const unavailable = "The official Zundra engine could not be downloaded.";
const incomplete = "Incomplete range response while downloading the Zundra runtime.";

/** Fetches the engine's archive in parallel ranges, or as one stream from a server without them. */
export async function downloadEngineArchive(request: EngineArchiveRequest): Promise<void> {
  const file = await open(request.path, "wx", 0o600);
  try {
    await new EngineDownload(request, file).run();
  } finally {
    await file.close();
  }
}

class EngineDownload {
  readonly #request: EngineArchiveRequest;
  readonly #file: FileHandle;
  /** Fires when a range has failed for good. */
  readonly #failure = new AbortController();
  /** Ends all ranges but the first, which then brings the whole archive. */
  readonly #others = new AbortController();
  #asWhole = false;
  #received = 0;
  #percent = 0;

  constructor(request: EngineArchiveRequest, file: FileHandle) {
    this.#request = request;
    this.#file = file;
  }

  async run(): Promise<void> {
    const ranges = byteRanges(this.#request.totalBytes, parallelRanges);
    await Promise.allSettled(
      ranges.map((range, index) =>
        this.#receive(range, index === 0).catch((error: unknown) => this.#failure.abort(error)),
      ),
    );
    this.#failure.signal.throwIfAborted();
  }

  async #receive(range: ByteRange, isFirst: boolean): Promise<void> {
    const { signal, pause } = this.#request;
    const ends = [signal, this.#failure.signal];
    const ownSignal = AbortSignal.any(isFirst ? ends : [...ends, this.#others.signal]);
    const rest = { ...range };
    for (let attempt = 1; ; attempt++) {
      try {
        await pauseBefore(attempt, ownSignal, pause);
        if (isFirst && this.#asWhole)
          await this.#receiveWhole(await this.#fetch(ownSignal), ownSignal);
        else await this.#receiveRange(rest, isFirst, ownSignal);
        return;
      } catch (error) {
        if (ends.some((end) => end.aborted)) throw error;
        if (!isFirst && this.#asWhole) return;
        if (attempt === attemptsPerRange) throw error;
      }
    }
  }

  /** Moves the start of `rest` along, so that the next attempt asks only for what is missing. */
  async #receiveRange(rest: ByteRange, isFirst: boolean, signal: AbortSignal): Promise<void> {
    if (rest.start > rest.end) return;
    const response = await this.#fetch(signal, rest);
    if (response.status === 200) {
      if (isFirst) await this.#receiveWhole(response, signal);
      else await discard(response);
      return;
    }
    for await (const piece of piecesOf(response, incomplete, signal)) {
      if (rest.start + piece.length > rest.end + 1) {
        throw new Error("The official engine archive slice exceeded its requested byte range.");
      }
      await writeAt(this.#file, piece, rest.start, signal);
      rest.start += piece.length;
      this.#received += piece.length;
      this.#report(this.#received, this.#request.totalBytes);
    }
    if (rest.start <= rest.end) throw new Error(incomplete);
  }

  async #receiveWhole(response: Response, signal: AbortSignal): Promise<void> {
    this.#asWhole = true;
    this.#others.abort();
    const total = Number(response.headers.get("content-length")) || this.#request.totalBytes;
    let received = 0;
    for await (const piece of piecesOf(response, unavailable, signal)) {
      if (received + piece.length > maximumWholeArchive) {
        throw new Error("The official engine archive exceeds its expected size.");
      }
      await writeAt(this.#file, piece, received, signal);
      received += piece.length;
      this.#report(received, total);
    }
    await this.#file.truncate(received);
  }

  async #fetch(signal: AbortSignal, range?: ByteRange): Promise<Response> {
    const { url, fetchImpl = fetch } = this.#request;
    const headers: Record<string, string> = range
      ? { Range: `bytes=${range.start}-${range.end}` }
      : {};
    const response = await fetchImpl(url, {
      headers,
      credentials: "omit",
      redirect: "error",
      signal,
    }).catch((cause: unknown) => {
      signal.throwIfAborted();
      throw new Error(unavailable, { cause });
    });
    const isUsable = response.status === 200 || (range && response.status === 206);
    if (isUsable && response.body) return response;
    await discard(response);
    throw new Error(unavailable);
  }

  #report(received: number, total: number): void {
    const percent = Math.min(100, Math.floor((received * 100) / total));
    if (percent <= this.#percent) return;
    this.#percent = percent;
    this.#request.onProgress(percent, received);
  }
}
