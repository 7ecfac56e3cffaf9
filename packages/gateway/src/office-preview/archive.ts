/** The text parts of an office file, by their path in it. */
export type OfficeArchive = ReadonlyMap<string, string>;

/** Unpacks raw deflate data. Fails when more comes out than `size`. */
export type Inflate = (data: Uint8Array, size: number) => Uint8Array | Promise<Uint8Array>;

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

interface Member {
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
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const archive = new Map<string, string>();
  let total = 0;
  for (const member of membersOf(bytes, view)) {
    total += member.size;
    if (member.size > limits.member || total > limits.total) {
      throw new LargeArchiveError("The texts of this Office file are too large.");
    }
    if (archive.has(member.name)) throw new Error("Invalid Office member");
    const content = await readMember(bytes, view, member, inflate);
    archive.set(member.name, new TextDecoder().decode(content));
  }
  return archive;
}

function* membersOf(bytes: Uint8Array, view: DataView): Generator<Member> {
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
    if (/\.(?:xml|rels)$/i.test(name)) {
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

async function readMember(
  bytes: Uint8Array,
  view: DataView,
  { method, packedSize, size, header }: Member,
  inflate: Inflate,
): Promise<Uint8Array> {
  const start = header + 30 + view.getUint16(header + 26, true) + view.getUint16(header + 28, true);
  if (start + packedSize > bytes.length) throw new Error("Truncated Office member");
  const packed = bytes.subarray(start, start + packedSize);
  if (method !== 0 && method !== 8) throw new Error("Unsupported Office compression");
  const content = method === 0 ? packed : await inflate(packed, size);
  if (content.length !== size) throw new Error("Invalid Office size");
  return content;
}
