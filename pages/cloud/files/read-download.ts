import { sha256 } from "@noble/hashes/sha2.js";
import { type DownloadSource, sameDownloadSource } from "@zundra/protocol/downloads";
import { isSignedUrlExpiring } from "@zundra/protocol/signed-addresses";
import { piecesOf, toHex } from "../bytes.ts";
import { type ReadRange, readFromDevice } from "./read-from-device.ts";
import { damaged, readObject, type StoreAccess } from "./read-object.ts";
import { readPackMember } from "./read-pack-member.ts";
import { writeStaged } from "./staging.ts";

export type Bytes = AsyncGenerator<Uint8Array, void, void>;

export interface Download {
  source: DownloadSource;
  access: StoreAccess;
  /** The same file at new addresses. */
  findAgain: () => Promise<DownloadSource>;
  readRange: ReadRange;
  /** For parts that come more than once; whoever asked removes it. */
  folder: FileSystemDirectoryHandle;
}

type Locate = (index: number, isNew: boolean) => Promise<string>;

/** The bytes of a file, wherever they are. The last step fails when they aren't the ones that were meant. */
export async function* readDownload(download: Download): Bytes {
  const { source, access } = download;
  if ("device" in source) {
    yield* readFromDevice(source, download.readRange, access.signal);
    return;
  }
  const hash = sha256.create();
  let length = 0;
  for await (const bytes of readStored(download, source)) {
    length += bytes.length;
    if (length > source.size) throw damaged();
    hash.update(bytes);
    yield bytes;
  }
  if (length !== source.size || toHex(hash.digest()) !== source.sha256) throw damaged();
}

type Stored = Exclude<DownloadSource, { device: unknown }>;

function readStored(download: Download, source: Stored): AsyncIterable<Uint8Array> {
  const locate = addressesOf(download);
  if ("chunks" in source) return readChunks(download, source, locate);
  const locateOnly = (isNew: boolean) => locate(0, isNew);
  if ("pack" in source) {
    const { size } = source.pack.ref;
    return readPackMember(source, readObject(download.access, { size, locate: locateOnly }));
  }
  return readObject(download.access, { size: source.size, locate: locateOnly });
}

/** Addresses hold for a while. A long download asks for others, which must lead to the same file. */
function addressesOf({ source, findAgain }: Download): Locate {
  let known = addresses(source);
  return async (index, isNew) => {
    const address = known[index] ?? "";
    if (!isNew && !isSignedUrlExpiring(address)) return address;
    const found = await findAgain();
    if (!sameDownloadSource(found, source)) throw new Error("Download changed while refreshing");
    known = addresses(found);
    return known[index] ?? "";
  };
}

function addresses(source: DownloadSource): string[] {
  if ("chunks" in source) return source.chunks.map(({ url }) => url);
  if ("pack" in source) return [source.pack.url];
  return "url" in source ? [source.url] : [];
}

async function* readChunks(
  { access, folder }: Download,
  { chunks }: Extract<DownloadSource, { chunks: unknown }>,
  locate: Locate,
): Bytes {
  const seen = new Set<string>();
  const repeated = new Set<string>();
  for (const { sha256: hash } of chunks) (seen.has(hash) ? repeated : seen).add(hash);
  const kept = new Map<string, File>();
  for (const [index, { sha256: hash, size }] of chunks.entries()) {
    const part = { size, locate: (isNew: boolean) => locate(index, isNew) };
    if (repeated.has(hash) && !kept.has(hash)) {
      kept.set(hash, await writeStaged(folder, hash, readObject(access, part)));
    }
    const file = kept.get(hash);
    yield* file ? piecesOf(file.stream()) : readObject(access, part);
  }
}
