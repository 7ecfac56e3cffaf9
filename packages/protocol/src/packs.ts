/** A small file, and the SHA-256 of its content in lower-case hex digits. */
export interface PackMember {
  sha256: string;
  bytes: Uint8Array;
}

export interface LaidPack {
  /** The archive before it is compressed. */
  tar: Uint8Array;
  /** Where the content of each member begins in it, by its hash. */
  offsets: ReadonlyMap<string, number>;
}

const block = 512;
const endBytes = 2 * block;
/** A larger one is begun anew. */
const packBytes = 8 * 1024 * 1024;

const blocksOf = (size: number) => Math.ceil(size / block) * block;

/** How much room a member takes. */
export const memberBytes = (size: number): number => block + blocksOf(size);

/** Whether the archive still has room for a member, with what is in it already. */
export const fitsIntoPack = (taken: number, size: number): boolean =>
  taken + memberBytes(size) + endBytes <= packBytes;

/** Names for which it isn't worth it: what they hold is compressed already. */
const compressedKinds =
  /\.(?:mp4|webm|mov|mp3|m4a|flac|ogg|png|jpe?g|webp|heic|gif|zip|gz|zst|pdf|woff2?)$/i;

export const isCompressedKind = (path: string): boolean => compressedKinds.test(path);

/** Puts small files into one archive, each once. The same files always make the same archive. */
export function layPack(members: readonly PackMember[]): LaidPack {
  const byHash = new Map(members.map((member) => [member.sha256, member]));
  const ordered = [...byHash.values()].toSorted((a, b) => (a.sha256 < b.sha256 ? -1 : 1));
  const size = ordered.reduce((sum, { bytes }) => sum + memberBytes(bytes.length), endBytes);
  const tar = new Uint8Array(size);
  const offsets = new Map<string, number>();
  let at = 0;
  for (const { sha256, bytes } of ordered) {
    writeTarHeader(tar.subarray(at, at + block), sha256, bytes.length);
    tar.set(bytes, at + block);
    offsets.set(sha256, at + block);
    at += memberBytes(bytes.length);
  }
  return { tar, offsets };
}

const octal = (value: number, digits: number) => value.toString(8).padStart(digits, "0");

function writeTarHeader(header: Uint8Array, name: string, size: number): void {
  const write = (text: string, at: number) => header.set(new TextEncoder().encode(text), at);
  write(name, 0);
  write("0000644", 100);
  write("0000000", 108);
  write("0000000", 116);
  write(octal(size, 11), 124);
  write(octal(0, 11), 136);
  write(" ".repeat(8), 148);
  write("0", 156);
  write("ustar\u000000", 257);
  const sum = header.reduce((total, byte) => total + byte, 0);
  write(`${octal(sum, 6)}\0 `, 148);
}
