const MiB = 1024 * 1024;
const smallest = 4 * MiB;
const usual = 6 * MiB;
const largest = 8 * MiB;
/** Up to the usual size an end is rare, beyond it frequent, so that most pieces are about that long. */
const ends = [
  [usual, 2 ** 23 - 1],
  [largest, 2 ** 21 - 1],
] as const;

/** Every program that cuts files has the same numbers, or nobody would find each other's pieces again. */
const gear = Int32Array.from({ length: 256 }, (_, byte) => {
  const first = Math.imul(byte + 1, 2654435761);
  const second = Math.imul(first ^ (first >>> 16), 2246822507);
  return second ^ (second >>> 13);
});

/**
 * Finds where a file is cut into pieces. What the bytes say decides, so that a change in one place leaves most pieces of
 * a large file as they were.
 */
export class ChunkCutter {
  #length = 0;
  #hash = 0;

  /** Where the present piece ends in `bytes`, from `start` on; nothing while it goes on beyond them. */
  findEnd(bytes: Uint8Array, start = 0): number | undefined {
    // Where the piece would have begun, had all of it come with these bytes.
    const origin = start - this.#length;
    const { length } = bytes;
    let hash = this.#hash;
    let at = Math.min(Math.max(start, origin + smallest - 1), length);
    // All large files come through here, byte by byte.
    for (const [limit, mask] of ends) {
      const end = Math.min(origin + limit - 1, length);
      for (; at < end; at += 1) {
        hash = ((hash << 1) + gear[bytes[at]!]!) | 0;
        if ((hash & mask) === 0) return this.#cut(at + 1);
      }
    }
    if (at < length) return this.#cut(at + 1);
    this.#length = length - origin;
    this.#hash = hash;
    return undefined;
  }

  #cut(end: number): number {
    this.#length = 0;
    this.#hash = 0;
    return end;
  }
}

/**
 * The pieces of a stream, in order. They are good until the next one is taken, unless `areCopies`: one buffer serves
 * all.
 */
export async function* fastCDC(
  stream: AsyncIterable<Uint8Array>,
  areCopies = false,
): AsyncGenerator<Uint8Array, void, void> {
  const cutter = new ChunkCutter();
  let buffer = new Uint8Array(64 * 1024);
  let length = 0;
  const keep = (bytes: Uint8Array) => {
    if (length + bytes.length > buffer.length) {
      let size = buffer.length;
      while (size < length + bytes.length) size *= 2;
      const larger = new Uint8Array(size);
      larger.set(buffer.subarray(0, length));
      buffer = larger;
    }
    buffer.set(bytes, length);
    length += bytes.length;
  };
  const take = () => {
    const piece = areCopies ? buffer.slice(0, length) : buffer.subarray(0, length);
    length = 0;
    return piece;
  };
  for await (const bytes of stream) {
    let start = 0;
    for (let end = cutter.findEnd(bytes); end; end = cutter.findEnd(bytes, start)) {
      keep(bytes.subarray(start, end));
      yield take();
      start = end;
    }
    keep(bytes.subarray(start));
  }
  if (length > 0) yield take();
}
