/** The text parts of an office file, by their path in it. */
export type OfficeArchive = ReadonlyMap<string, string>;

/** Unpacks raw deflate data. Fails when more comes out than `size`. */
export type Inflate = (data: Uint8Array, size: number) => Uint8Array | Promise<Uint8Array>;

/** Whoever runs the readers brings what unpacks. */
export interface Unpacker {
  inflate: Inflate;
  /** Gives raw deflate data piece by piece, and works no further than it is read. */
  inflateInPieces: (data: Uint8Array) => AsyncIterable<Uint8Array>;
}

export const largestOfficeFile = 16 * 1024 * 1024;

/** Bytes of the text parts, unpacked. */
export interface ArchiveLimits {
  member: number;
  total: number;
}

const previewLimits: ArchiveLimits = { member: 16 * 1024 * 1024, total: 64 * 1024 * 1024 };
const mostEntries = 10_000;
const longestComment = 65_535;

const endMark = 0x06054b50;
const entryMark = 0x02014b50;
const localMark = 0x04034b50;

/** A part that is still packed. */
export interface Member {
  name: string;
  method: number;
  packedSize: number;
  size: number;
  header: number;
}

/** It holds more than its reader takes, and may be sound. */
export class LargeArchiveError extends Error {
  override name = "LargeArchiveError";
}

/** Reads only what is text; pictures and other media are passed over unread. */
export async function readZipArchive(
  bytes: Uint8Array,
  inflate: Inflate,
  limits = previewLimits,
): Promise<OfficeArchive> {
  const archive = new Map<string, string>();
  let total = 0;
  for (const member of officeMembers(bytes).values()) {
    total += member.size;
    if (member.size > limits.member || total > limits.total) {
      throw new LargeArchiveError("The texts of this Office file are too large.");
    }
    archive.set(member.name, await readMember(bytes, member, inflate));
  }
  return archive;
}

const isText = (name: string) => /\.(?:xml|rels)$/i.test(name);

/** The parts of an office file, by their path in it: those that are text, or those that are asked for. */
export function officeMembers(
  bytes: Uint8Array,
  isAsked: (name: string) => boolean = isText,
): ReadonlyMap<string, Member> {
  const members = new Map<string, Member>();
  for (const member of listMembers(bytes, viewOf(bytes), isAsked)) {
    if (members.has(member.name)) throw new Error("Invalid Office member");
    members.set(member.name, member);
  }
  return members;
}

const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array) =>
  new DataView(buffer, byteOffset, byteLength);

function* listMembers(
  bytes: Uint8Array,
  view: DataView,
  isAsked: (name: string) => boolean,
): Generator<Member> {
  const end = findEnd(view);
  const count = view.getUint16(end + 10, true);
  if (count > mostEntries) throw new Error("Office archive has too many entries");
  let at = view.getUint32(end + 16, true);
  for (let entry = 0; entry < count; entry += 1) {
    if (at + 46 > bytes.length || view.getUint32(at, true) !== entryMark) {
      throw new Error("Invalid Office directory");
    }
    const short = (offset: number) => view.getUint16(at + offset, true);
    const long = (offset: number) => view.getUint32(at + offset, true);
    const next = at + 46 + short(28) + short(30) + short(32);
    if (next > bytes.length) throw new Error("Invalid Office member");
    const name = new TextDecoder().decode(bytes.subarray(at + 46, at + 46 + short(28)));
    if (isAsked(name)) {
      const isEncrypted = (short(8) & 1) !== 0;
      const header = long(42);
      const hasHeader = header + 30 <= bytes.length && view.getUint32(header, true) === localMark;
      if (isEncrypted || !hasHeader) throw new Error("Invalid Office member");
      yield { name, method: short(10), packedSize: long(20), size: long(24), header };
    }
    at = next;
  }
}

function findEnd(view: DataView): number {
  const first = Math.max(0, view.byteLength - 22 - longestComment);
  for (let at = view.byteLength - 22; at >= first; at -= 1) {
    if (view.getUint32(at, true) === endMark) return at;
  }
  throw new Error("Invalid Office archive");
}

/** The data of a part, as it is packed. */
function packedData(bytes: Uint8Array, { packedSize, header }: Member): Uint8Array {
  const view = viewOf(bytes);
  const start = header + 30 + view.getUint16(header + 26, true) + view.getUint16(header + 28, true);
  if (start + packedSize > bytes.length) throw new Error("Truncated Office member");
  return bytes.subarray(start, start + packedSize);
}

const isPacked = ({ method }: Member): boolean => {
  if (method !== 0 && method !== 8) throw new Error("Unsupported Office compression");
  return method === 8;
};

export async function unpackMember(
  bytes: Uint8Array,
  member: Member,
  inflate: Inflate,
): Promise<Uint8Array> {
  const data = packedData(bytes, member);
  const content = isPacked(member) ? await inflate(data, member.size) : data;
  if (content.length !== member.size) throw new Error("Invalid Office size");
  return content;
}

export const readMember = async (
  bytes: Uint8Array,
  member: Member,
  inflate: Inflate,
): Promise<string> => new TextDecoder().decode(await unpackMember(bytes, member, inflate));

/** The beginning of a part, unpacked no further than needed. */
export interface Beginning {
  text: string;
  isWhole: boolean;
}

/** `isEnough` is asked with each new piece of the text. Nothing after `most` bytes is read. */
export async function readBeginning(
  bytes: Uint8Array,
  member: Member,
  { inflateInPieces }: Unpacker,
  most: number,
  isEnough: (piece: string) => boolean,
): Promise<Beginning> {
  const data = packedData(bytes, member);
  const content = isPacked(member) ? inflateInPieces(data) : [data];
  const decoder = new TextDecoder();
  const pieces: string[] = [];
  let size = 0;
  for await (const part of content) {
    size += part.length;
    const piece = decoder.decode(part, { stream: true });
    pieces.push(piece);
    if (size >= most || isEnough(piece)) return { text: pieces.join(""), isWhole: false };
  }
  return { text: pieces.join(""), isWhole: true };
}
