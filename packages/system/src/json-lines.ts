import type { Readable } from "node:stream";

const lineFeed = 0x0a;

export class LineTooLongError extends Error {
  override name = "LineTooLongError";
}

/**
 * Cuts a stream of bytes into lines. Each byte is looked at once and copied at most twice, however
 * many pieces a line comes in.
 */
export class LineSplitter {
  readonly #maximumBytes: number;
  #held = Buffer.alloc(0);
  #length = 0;

  /** A line may have `maximumBytes`, its line feed not counted. */
  constructor(maximumBytes: number) {
    this.#maximumBytes = maximumBytes;
  }

  /** Bytes of the line that has begun and not ended. */
  get pendingBytes(): number {
    return this.#length;
  }

  /** The lines that `chunk` ends, without their line feeds. Take them all before the next chunk. */
  *split(chunk: Buffer): Generator<Buffer, void> {
    let start = 0;
    for (let end = chunk.indexOf(lineFeed); end !== -1; end = chunk.indexOf(lineFeed, start)) {
      yield this.#finish(chunk.subarray(start, end));
      start = end + 1;
    }
    if (start < chunk.length) this.#hold(chunk.subarray(start));
  }

  #finish(rest: Buffer): Buffer {
    if (this.#length === 0) {
      this.#checkLength(rest.length);
      return rest;
    }
    this.#hold(rest);
    const line = this.#held.subarray(0, this.#length);
    this.#held = Buffer.alloc(0);
    this.#length = 0;
    return line;
  }

  #hold(piece: Buffer): void {
    const length = this.#length + piece.length;
    this.#checkLength(length);
    if (length > this.#held.length) {
      const larger = Buffer.allocUnsafeSlow(
        Math.min(this.#maximumBytes, Math.max(length, 2 * this.#held.length)),
      );
      this.#held.copy(larger, 0, 0, this.#length);
      this.#held = larger;
    }
    piece.copy(this.#held, this.#length);
    this.#length = length;
  }

  #checkLength(length: number): void {
    if (length > this.#maximumBytes) {
      throw new LineTooLongError(`A line is longer than ${this.#maximumBytes} bytes.`);
    }
  }
}

export interface JsonLineHandlers {
  maximumBytes: number;
  onValue: (value: unknown) => void;
  /** A line that is no JSON. Programs print such lines too; without a handler they are passed over. */
  onOther?: (line: string) => void;
}

/**
 * Hands over every JSON line of `stream`, in order. Settles at the stream's end; fails when the
 * stream fails or is cut off, a handler throws or a line is too long, and reads no further then.
 */
export async function readJsonLines(
  stream: Readable | AsyncIterable<Buffer>,
  handlers: JsonLineHandlers,
): Promise<void> {
  const lines = new LineSplitter(handlers.maximumBytes);
  for await (const chunk of stream) {
    for (const line of lines.split(chunk as Buffer)) handleLine(line.toString(), handlers);
  }
}

function handleLine(line: string, { onValue, onOther }: JsonLineHandlers): void {
  let value: unknown;
  try {
    value = JSON.parse(line);
  } catch {
    onOther?.(line);
    return;
  }
  onValue(value);
}
