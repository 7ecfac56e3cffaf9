export interface TarEntry {
  /** As stored, long names included. */
  path: string;
  kind: "file" | "folder" | "other";
  size: number;
  executable: boolean;
  /** To be read before the next entry; what is left of it is skipped. */
  content: AsyncIterable<Buffer>;
}

const blockSize = 512;
/** Of the records that only describe the next entry. */
const maximumDescription = 1024 * 1024;

function refuse(): never {
  throw new Error("The agent archive is damaged.");
}

/**
 * Reads a tar archive from front to back, holding no more than one piece of it. An archive that
 * breaks the format fails, and so does one of which `check` refuses a piece.
 */
export async function* tarEntries(
  archive: AsyncIterable<Buffer>,
  check: (piece: Buffer) => void,
): AsyncGenerator<TarEntry> {
  const source = new BlockSource(archive, check);
  let described: Description = {};
  for (;;) {
    const block = await source.header();
    if (!block) return source.skipRest();
    const header = readHeader(block);
    const describe = descriptions[header.type];
    if (describe) {
      if (header.size > maximumDescription) refuse();
      described = { ...described, ...describe(await source.all(header.size)) };
      continue;
    }
    const path = described.path ?? header.path;
    const size = described.size ?? header.size;
    described = {};
    source.open(size);
    yield {
      path,
      size,
      kind: kindOf(header.type, path),
      executable: header.executable,
      content: source.pieces(),
    };
  }
}

/** Hands out the content of one entry after the other; each fills whole blocks of the archive. */
class BlockSource {
  readonly #archive: AsyncIterator<Buffer>;
  readonly #check: (piece: Buffer) => void;
  #piece: Buffer = Buffer.alloc(0);
  #left = 0;
  #padding = 0;

  constructor(archive: AsyncIterable<Buffer>, check: (piece: Buffer) => void) {
    this.#archive = archive[Symbol.asyncIterator]();
    this.#check = check;
  }

  open(size: number): void {
    this.#left = size;
    this.#padding = (blockSize - (size % blockSize)) % blockSize;
  }

  /** What is left of the open content. */
  async *pieces(): AsyncGenerator<Buffer> {
    while (this.#left > 0) {
      if (this.#piece.length === 0) {
        this.#piece = (await this.#next()) ?? refuse();
      }
      const piece = this.#piece.subarray(0, this.#left);
      this.#piece = this.#piece.subarray(piece.length);
      this.#left -= piece.length;
      yield piece;
    }
  }

  async all(size: number): Promise<Buffer> {
    this.open(size);
    const pieces: Buffer[] = [];
    for await (const piece of this.pieces()) pieces.push(piece);
    return Buffer.concat(pieces);
  }

  /** The block that begins the next entry; an empty block ends the archive. */
  async header(): Promise<Buffer | undefined> {
    this.#left += this.#padding;
    for await (const _ of this.pieces());
    const block = await this.all(blockSize);
    return block.some((byte) => byte !== 0) ? block : undefined;
  }

  /** What follows the last entry is filling. Left unread, it would hold up the stream for ever. */
  async skipRest(): Promise<void> {
    while (await this.#next());
  }

  async #next(): Promise<Buffer | undefined> {
    const next = await this.#archive.next();
    if (next.done) return undefined;
    this.#check(next.value);
    return next.value;
  }
}

interface Description {
  path?: string;
  size?: number;
}

/** Records that only describe the next entry, by type. */
const descriptions: Record<string, (content: Buffer) => Description> = {
  x: readExtendedHeader,
  g: () => ({}),
  L: (content) => ({ path: untilNul(content) }),
  K: () => ({}),
};

/** Lines of "length name=value", where the length counts the whole line. */
function readExtendedHeader(content: Buffer): Description {
  const description: Description = {};
  for (let at = 0; at < content.length;) {
    const space = content.indexOf(" ", at);
    const end = at + Number(content.toString("latin1", at, space));
    if (!(at < space && space < end && end <= content.length)) refuse();
    const [, name, value] =
      /^([^=]+)=(.*)\n$/s.exec(content.toString("utf8", space + 1, end)) ?? [];
    if (name === undefined || value === undefined) refuse();
    if (name === "path") description.path = value;
    if (name === "size") description.size = wholeNumber(value, 10);
    at = end;
  }
  return description;
}

function readHeader(block: Buffer) {
  const text = (from: number, length: number) => untilNul(block.subarray(from, from + length));
  const number = (from: number, length: number) => wholeNumber(text(from, length).trim() || "0", 8);
  // The sum is taken with its own field filled with spaces.
  const sum = block.reduce((sum, byte, at) => sum + (at >= 148 && at < 156 ? 0x20 : byte), 0);
  if (number(148, 8) !== sum) refuse();
  const prefix = text(257, 5) === "ustar" ? text(345, 155) : "";
  return {
    path: prefix === "" ? text(0, 100) : `${prefix}/${text(0, 100)}`,
    executable: (number(100, 8) & 0o111) !== 0,
    size: number(124, 12),
    type: text(156, 1) || "0",
  };
}

function untilNul(bytes: Buffer): string {
  const end = bytes.indexOf(0);
  return bytes.toString("utf8", 0, end === -1 ? bytes.length : end);
}

function wholeNumber(digits: string, base: 8 | 10): number {
  const value = (base === 8 ? /^[0-7]{1,12}$/ : /^\d{1,15}$/).test(digits)
    ? Number.parseInt(digits, base)
    : Number.NaN;
  if (Number.isNaN(value)) refuse();
  return value;
}

function kindOf(type: string, path: string): TarEntry["kind"] {
  if (type === "5" || (type === "0" && path.endsWith("/"))) return "folder";
  return type === "0" ? "file" : "other";
}
