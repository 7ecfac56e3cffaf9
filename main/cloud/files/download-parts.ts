import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, open } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { consumeSourcePack } from "@zundra/gateway/source-packs";
import { type DownloadSource, sameDownloadSource } from "@zundra/protocol/downloads";
import { isDownloadAddress, isSignedUrlExpiring } from "@zundra/protocol/signed-addresses";
import { isRecord } from "@zundra/protocol/values";
import { askForChat, type CloudChat } from "./cloud-chat.ts";
import { isBreak, pauses } from "./line-breaks.ts";

const downloadMs = 300_000;
const longestFrame = 1024 * 1024;
const storedBlock = 256 * 1024;

type Bytes = AsyncGenerator<Uint8Array, void, void>;
type Source<Key extends string> = Extract<DownloadSource, Record<Key, unknown>>;

interface Part {
  url: string;
  sha256: string;
  size: number;
}

export interface Download {
  chat: CloudChat;
  source: DownloadSource;
  /** The same file at new addresses. */
  findAgain: () => Promise<DownloadSource>;
  /** Made for parts that come more than once; whoever asked removes it. */
  partFolder: string;
  signal?: AbortSignal | undefined;
}

const damaged = () => new Error("Download integrity failed");

/** The bytes of a file of a cloud chat, wherever they are. Its hash and size as a whole are the reader's to check. */
export function readDownload(download: Download): Bytes {
  const { source } = download;
  if ("device" in source) return readFromDevice(download, source);
  if ("pack" in source) return readFromPack(download, source);
  return readParts(download);
}

async function* readFromDevice(
  { chat, signal }: Download,
  { size, device: { chatId, path, version } }: Source<"device">,
): Bytes {
  if (chatId !== chat.chatId) throw new Error("Download scope changed");
  let offset = 0;
  do {
    signal?.throwIfAborted();
    const left = size - offset;
    // Of an empty file a byte is asked for too: that it still is empty.
    const length = Math.min(longestFrame, Math.max(1, left));
    const range = { path, version, offset, length };
    const frame = await askForChat(chat, "/device-file-range", range);
    const { data, ...facts } = isRecord(frame) ? frame : {};
    const isExpected = facts.offset === offset && facts.size === size && facts.version === version;
    if (!isExpected || typeof data !== "string" || data.length > Math.ceil(length / 3) * 4) {
      throw new Error("The local file changed. Open it again.");
    }
    const bytes = Buffer.from(data, "base64");
    if (bytes.toString("base64") !== data || bytes.length !== Math.min(length, left)) {
      throw new Error("Incomplete local file download");
    }
    yield bytes;
    offset += bytes.length;
  } while (offset < size);
}

async function* readFromPack(download: Download, { sha256, size, pack }: Source<"pack">): Bytes {
  const { ref, url } = pack;
  const found: Buffer[] = [];
  await consumeSourcePack(readObject(download, { url, size: ref.size }), ref, (hash, bytes) => {
    if (hash === sha256) found.push(bytes);
  });
  const [member, ...more] = found;
  if (!member) throw new Error("Download member missing");
  if (more.length > 0 || member.length !== size) throw damaged();
  yield member;
}

const partsOf = (source: DownloadSource): readonly Part[] | undefined => {
  if ("chunks" in source) return source.chunks;
  return "url" in source ? [source] : undefined;
};

async function* readParts(download: Download): Bytes {
  const { source, findAgain, partFolder } = download;
  let parts = partsOf(source) ?? [];
  const seen = new Set<string>();
  const repeated = new Set(
    parts.flatMap(({ sha256 }) => (seen.has(sha256) ? [sha256] : (seen.add(sha256), []))),
  );
  const kept = new Set<string>();
  for (let index = 0; index < parts.length; index += 1) {
    const { sha256 } = parts[index]!;
    const file = join(partFolder, sha256);
    if (kept.has(sha256)) {
      yield* createReadStream(file, { highWaterMark: storedBlock }) as AsyncIterable<Buffer>;
      continue;
    }
    if (isSignedUrlExpiring(parts[index]!.url)) {
      const fresh = await findAgain();
      const freshParts = partsOf(fresh);
      if (!freshParts || !sameDownloadSource(source, fresh)) {
        throw new Error("Download changed while refreshing");
      }
      parts = freshParts;
    }
    const part = readPart(download, parts[index]!);
    if (repeated.has(sha256)) {
      yield* keepPart(part, partFolder, file);
      kept.add(sha256);
    } else yield* part;
  }
}

async function* readPart(download: Download, part: Part): Bytes {
  const hash = createHash("sha256");
  let length = 0;
  for await (const bytes of readObject(download, part)) {
    length += bytes.length;
    if (length > part.size) throw damaged();
    hash.update(bytes);
    yield bytes;
  }
  if (length !== part.size || hash.digest("hex") !== part.sha256) throw damaged();
}

/** Writes along what it gives. */
async function* keepPart(part: Bytes, folder: string, path: string): Bytes {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const file = await open(path, "wx", 0o600);
  try {
    for await (const bytes of part) {
      await file.writeFile(bytes);
      yield bytes;
    }
  } finally {
    await file.close();
  }
}

/** After a break it goes on where it was. */
async function* readObject(
  download: Download,
  part: Pick<Part, "url" | "size">,
): AsyncGenerator<Uint8Array, void, void> {
  let passed = 0;
  for (let failures = 0; ;) {
    const before = passed;
    try {
      let start = 0;
      for await (const bytes of fetchObject(download, part)) {
        const fresh = bytes.subarray(Math.max(0, passed - start));
        start += bytes.length;
        if (fresh.length === 0) continue;
        passed = start;
        yield fresh;
      }
      return;
    } catch (error) {
      download.signal?.throwIfAborted();
      if (passed > before) failures = 0;
      const pause = pauses[failures];
      if (!isBreak(error) || pause === undefined) throw error;
      failures += 1;
      await wait(pause);
    }
  }
}

async function* fetchObject(
  { chat, signal }: Download,
  { url, size }: Pick<Part, "url" | "size">,
): Bytes {
  if (!isDownloadAddress(url, chat)) throw new Error("Unrecognized export origin");
  const limit = AbortSignal.timeout(downloadMs);
  const response = await fetch(url, {
    redirect: "error",
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  });
  const { ok, body, headers } = response;
  const length = headers.get("content-length");
  if (!ok || !body || (length !== null && Number(length) !== size)) {
    await body?.cancel();
    throw new Error("Incomplete download");
  }
  yield* body as AsyncIterable<Uint8Array>;
}
