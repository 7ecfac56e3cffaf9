/** A box of an image file: a type and what it holds. */
interface Box {
  type: string;
  start: number;
  end: number;
}

function* boxesOf(bytes: Buffer, start: number, end: number): Generator<Box> {
  for (let at = start; at + 8 <= end;) {
    const size = bytes.readUInt32BE(at) || end - at;
    if (size < 8) return;
    const next = Math.min(end, at + size);
    yield { type: bytes.toString("latin1", at + 4, at + 8), start: at + 8, end: next };
    at = next;
  }
}

/** Reads numbers of any width one after the other. */
class Fields {
  readonly #bytes: Buffer;
  #at: number;

  constructor(bytes: Buffer, at: number) {
    this.#bytes = bytes;
    this.#at = at;
  }

  next(width: number): number {
    const field = this.#bytes.subarray(this.#at, this.#at + width);
    this.#at += width;
    return field.reduce((sum, byte) => sum * 256 + byte, 0);
  }
}

/** Whoever reads it finds that nothing is told. */
const emptyDetails = Buffer.from("\0\0\0\0MM\0*\0\0\0\x08\0\0\0\0\0\0", "latin1");

/**
 * Empties what new kinds of pictures hold beside the picture itself: each in a stretch of the file, of which a list tells
 * where it lies. Answers whether there is such a list.
 */
export function emptyTellingItems(bytes: Buffer, start: number, end: number): boolean {
  // A version stands before the boxes.
  const boxes = new Map(Array.from(boxesOf(bytes, start + 4, end), (box) => [box.type, box]));
  const [list, places, inside] = ["iinf", "iloc", "idat"].map((type) => boxes.get(type));
  if (!list || !places) return false;
  const telling = new Map<number, string>();
  const entries = list.start + (bytes[list.start] === 0 ? 6 : 8);
  for (const { start: entry } of boxesOf(bytes, entries, list.end)) {
    const fields = new Fields(bytes, entry + 4);
    const id = fields.next((bytes[entry] ?? 0) > 2 ? 4 : 2);
    fields.next(2);
    const type = Buffer.from([1, 1, 1, 1].map((width) => fields.next(width))).toString("latin1");
    if (/^(?:Exif|mime|uri )$/.test(type)) telling.set(id, type);
  }

  const version = bytes[places.start] ?? 0;
  const fields = new Fields(bytes, places.start + 4);
  const widths = fields.next(2);
  const [offsetWidth, lengthWidth, baseWidth, indexWidth] = [12, 8, 4, 0].map(
    (bits) => (widths >> bits) & 15,
  ) as [number, number, number, number];
  for (let left = fields.next(version < 2 ? 2 : 4); left > 0; left -= 1) {
    const id = fields.next(version < 2 ? 2 : 4);
    const isInside = version > 0 && (fields.next(2) & 15) === 1;
    fields.next(2);
    const base = fields.next(baseWidth) + (isInside ? (inside?.start ?? 0) : 0);
    for (let stretches = fields.next(2); stretches > 0; stretches -= 1) {
      if (version > 0) fields.next(indexWidth);
      const from = base + fields.next(offsetWidth);
      const length = fields.next(lengthWidth) || bytes.length;
      if (!telling.has(id)) continue;
      const stretch = bytes.subarray(from, from + length);
      const isExif = telling.get(id) === "Exif";
      stretch.fill(isExif ? 0 : " ");
      if (isExif) emptyDetails.copy(stretch);
    }
  }
  return true;
}
