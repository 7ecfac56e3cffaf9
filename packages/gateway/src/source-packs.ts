import { createGunzip } from "node:zlib";
import { Readable } from "node:stream";
import type { ManifestPack } from "@zundra/protocol/manifest";
import { sha256 } from "@zundra/system/sha256";
import { nextStep } from "@zundra/system/steps";
import { Decompress } from "fzstd";

const block = 512;

const damaged = () => new Error("Invalid source pack");

/**
 * Reads an archive of small files and hands over each with its hash, which is its name in there. Whatever isn't exactly
 * such an archive, or is larger than it says, fails.
 */
export async function consumeSourcePack(
  packed: AsyncIterable<Uint8Array>,
  { codec = "gzip", decodedSize }: Pick<ManifestPack, "codec" | "decodedSize">,
  member: (sha256: string, bytes: Buffer) => unknown,
): Promise<void> {
  const archive = Buffer.allocUnsafe(decodedSize);
  let length = 0;
  const unpacked = codec === "zstd" ? unpackZstd(packed, decodedSize) : unpackGzip(packed);
  for await (const bytes of unpacked) {
    if (length + bytes.length > decodedSize) throw damaged();
    archive.set(bytes, length);
    length += bytes.length;
  }
  if (length !== decodedSize) throw damaged();
  let at = 0;
  while (archive[at]) {
    const hash = archive.toString("latin1", at, at + 64);
    const size = Number.parseInt(archive.toString("latin1", at + 124, at + 135), 8);
    const start = at + block;
    const isFile = archive[at + 156] === 0x30;
    if (!isFile || !(start + size <= decodedSize - 2 * block)) throw damaged();
    const bytes = archive.subarray(start, start + size);
    if (sha256(bytes) !== hash) throw damaged();
    await member(hash, bytes);
    at = start + Math.ceil(size / block) * block;
  }
  if (at !== decodedSize - 2 * block) throw damaged();
}

const unpackGzip = (packed: AsyncIterable<Uint8Array>): AsyncIterable<Uint8Array> =>
  Readable.from(packed).compose(createGunzip());

/** Bytes that are unpacked at a time, so that nothing else has to wait long. */
const portion = 16 * 1024;

async function* unpackZstd(
  packed: AsyncIterable<Uint8Array>,
  mostBytes: number,
): AsyncGenerator<Uint8Array> {
  const ready: Uint8Array[] = [];
  let length = 0;
  const decoder = new Decompress((bytes) => {
    length += bytes.length;
    // A few bytes may become very many.
    if (length > mostBytes) throw damaged();
    ready.push(bytes);
  });
  for await (const part of packed) {
    for (let at = 0; at < part.length; at += portion) {
      decoder.push(part.subarray(at, at + portion));
      yield* ready.splice(0);
      await nextStep();
    }
  }
  decoder.push(new Uint8Array(0), true);
  yield* ready.splice(0);
}
