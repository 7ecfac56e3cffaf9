import type { DownloadSource } from "@zundra/protocol/downloads";
import type { ManifestPack } from "@zundra/protocol/manifest";
import { piecesOf } from "../bytes.ts";
import { damaged } from "./read-object.ts";

type PackedFile = Extract<DownloadSource, { pack: unknown }>;

const block = 512;
/** Unpacked at a time, so that the page doesn't stand still. */
const portion = 64 * 1024;

/** A small file out of an archive with others. */
export async function* readPackMember(
  { sha256, size, pack: { ref, offset } }: PackedFile,
  packed: AsyncIterable<Uint8Array>,
): AsyncGenerator<Uint8Array, void, void> {
  const archive = await unpack(packed, ref);
  const header = new TextDecoder("latin1").decode(archive.subarray(offset - block, offset));
  const isMember =
    header.slice(0, 64) === sha256 &&
    Number.parseInt(header.slice(124, 135), 8) === size &&
    header[156] === "0";
  if (!isMember) throw new Error("Invalid download member");
  yield archive.subarray(offset, offset + size);
}

async function unpack(
  packed: AsyncIterable<Uint8Array>,
  { codec, decodedSize }: ManifestPack,
): Promise<Uint8Array> {
  const archive = new Uint8Array(decodedSize);
  let length = 0;
  // A few bytes may become very many: what is longer than it said ends at once.
  const take = (bytes: Uint8Array) => {
    if (length + bytes.length > decodedSize) throw damaged();
    archive.set(bytes, length);
    length += bytes.length;
  };
  await (codec === "zstd" ? unpackZstd(packed, take) : unpackGzip(packed, take));
  if (length !== decodedSize) throw damaged();
  return archive;
}

async function unpackGzip(packed: AsyncIterable<Uint8Array>, take: (bytes: Uint8Array) => void) {
  const parts: BlobPart[] = [];
  for await (const bytes of packed) parts.push(bytes as Uint8Array<ArrayBuffer>);
  const unpacked = new Blob(parts).stream().pipeThrough(new DecompressionStream("gzip"));
  for await (const bytes of piecesOf(unpacked)) take(bytes);
}

async function unpackZstd(packed: AsyncIterable<Uint8Array>, take: (bytes: Uint8Array) => void) {
  const { Decompress } = await import("fzstd");
  const decoder = new Decompress(take);
  for await (const bytes of packed) {
    for (let at = 0; at < bytes.length; at += portion) {
      decoder.push(bytes.subarray(at, at + portion));
      await new Promise((resolve) => setTimeout(resolve));
    }
  }
  decoder.push(new Uint8Array(0), true);
}
