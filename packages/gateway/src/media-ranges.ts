import { CancelledError } from "@zundra/system/limits";

/** A piece of a file as its keeper gives it. */
export interface ByteRange {
  offset: number;
  /** Of the whole file. */
  size: number;
  /** Another one means that the file has changed. */
  version: string;
  /** Base64. */
  data: string;
}

export type RangeReader = (offset: number, length: number, version?: string) => Promise<ByteRange>;

const MiB = 1024 * 1024;

/** Reads a whole file piece by piece. It fails when the file is too large or changes meanwhile. */
export async function readMediaByteRanges(
  read: RangeReader,
  signal: AbortSignal,
  maximumBytes = 24 * MiB,
): Promise<{ bytes: Buffer }> {
  const pieces: Buffer[] = [];
  let length = 0;
  let first: ByteRange | undefined;
  do {
    if (signal.aborted) throw new CancelledError("Nobody wants the file any more.");
    const range = await read(length, MiB, first?.version);
    first ??= range;
    if (range.size > maximumBytes) throw new Error("The file is too large.");
    const piece = Buffer.from(range.data, "base64");
    const isNext = range.offset === length && piece.length <= MiB;
    const isSame = range.size === first.size && range.version === first.version;
    const isEnd = length + piece.length === range.size;
    if (
      !isNext ||
      !isSame ||
      (piece.length === 0 && !isEnd) ||
      length + piece.length > range.size
    ) {
      throw new Error("The file changed while it was read.");
    }
    pieces.push(piece);
    length += piece.length;
  } while (length < first.size);
  return { bytes: Buffer.concat(pieces) };
}
