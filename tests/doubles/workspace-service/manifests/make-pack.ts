import { gzipSync } from "node:zlib";
import type { ManifestPack } from "@zundra/protocol/manifest";
import { sha256 } from "../files/blob-store.ts";

const block = 512;
const octal = (value: number, digits: number) => value.toString(8).padStart(digits, "0");

/** Puts files into an archive as devices do; tells where each of them lies in it, by its hash. */
export function makePack(contents: readonly Buffer[], codec: "gzip" | "zstd" = "gzip") {
  const files = contents
    .map((bytes) => ({ bytes, hash: sha256(bytes) }))
    .toSorted((one, other) => (one.hash < other.hash ? -1 : 1));
  const offsets = new Map<string, number>();
  const parts: Buffer[] = [];
  let at = 0;
  for (const { bytes, hash } of files) {
    const padding = Buffer.alloc((block - (bytes.length % block)) % block);
    offsets.set(hash, at + block);
    parts.push(header(hash, bytes.length), bytes, padding);
    at += block + bytes.length + padding.length;
  }
  const tar = Buffer.concat([...parts, Buffer.alloc(2 * block)]);
  const bytes = codec === "zstd" ? inZstdFrame(tar) : gzipSync(tar);
  const pack: ManifestPack = {
    sha256: sha256(bytes),
    size: bytes.length,
    decodedSize: tar.length,
    codec,
  };
  return { bytes, pack, offsets };
}

const longestZstdBlock = 128 * 1024;

/** Node 20 can't compress like this, but a frame may hold its bytes as they are. */
function inZstdFrame(bytes: Buffer): Buffer {
  const start = Buffer.from("28b52ffda000000000", "hex");
  start.writeUInt32LE(bytes.length, 5);
  const parts: Buffer[] = [start];
  for (let at = 0; at < bytes.length; at += longestZstdBlock) {
    const block = bytes.subarray(at, at + longestZstdBlock);
    const size = Buffer.alloc(3);
    size.writeUIntLE(block.length * 8 + Number(at + block.length === bytes.length), 0, 3);
    parts.push(size, block);
  }
  return Buffer.concat(parts);
}

function header(hash: string, size: number): Buffer {
  const bytes = Buffer.alloc(block);
  bytes.write(hash, 0);
  bytes.write("0000644", 100);
  bytes.write("0000000", 108);
  bytes.write("0000000", 116);
  bytes.write(octal(size, 11), 124);
  bytes.write(octal(0, 11), 136);
  bytes.write("        ", 148);
  bytes.write("0ustar\u000000", 156);
  const sum = bytes.reduce((total, byte) => total + byte, 0);
  bytes.write(`${octal(sum, 6)}\0 `, 148);
  return bytes;
}
