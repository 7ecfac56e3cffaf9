import {
  contentMapSchema,
  fixedMapSchema,
  type OtaManifest,
  UI_BLOCK_SIZE,
} from "@zundra/protocol/ui-bundle";
import { sha256 } from "@zundra/system/sha256";
import { readAtMost } from "../../../network/read-at-most.ts";
import { type Block, contentBlocks, fixedBlocks } from "./blocks.ts";
import { isArchiveOf, longestManifest } from "./installed-pages.ts";
import { type ReleaseSource, verifyManifest } from "./release.ts";

export interface Download {
  archive: Buffer;
  /** Bytes that came over the network, and those that were here. */
  downloaded: number;
  reused: number;
}

const limitMs = 60_000;
const longestContentMap = 1024 * 1024;
const longestFixedMap = 128 * 1024;
const mostRanges = 128;

/** Fetches new pages: nothing but what is signed, and of that only what has changed. */
export class ReleaseHost {
  readonly #source: ReleaseSource;
  readonly #signal: AbortSignal;

  /** All requests end with the signal. */
  constructor(source: ReleaseSource, signal: AbortSignal) {
    this.#source = source;
    this.#signal = signal;
  }

  async manifest(): Promise<OtaManifest> {
    const { origin, channel } = this.#source;
    const response = await this.#get(`${origin}/ui/${channel}/ui-manifest.json`);
    const text = (await readBody(response, longestManifest)).toString();
    return verifyManifest(JSON.parse(text), this.#source);
  }

  /** `base` gives an older archive whose blocks can be used again. */
  async archive(manifest: OtaManifest, base: (() => Buffer) | undefined): Promise<Download> {
    if (base) {
      try {
        const download = await this.#changes(manifest, base());
        if (download && isArchiveOf(manifest, download.archive)) return download;
      } catch {
        // Whatever is wrong with the parts, the whole may be good.
        this.#signal.throwIfAborted();
      }
    }
    const response = await this.#get(manifest.archiveUrl);
    const archive = await readBody(response, manifest.archiveSize);
    if (!isArchiveOf(manifest, archive)) throw new Error("UI archive integrity rejected");
    return { archive, downloaded: archive.length, reused: 0 };
  }

  /** Nothing when no block can be used again. */
  async #changes(manifest: OtaManifest, base: Buffer): Promise<Download | undefined> {
    const { blocks, cut } = await this.#blockMap(manifest);
    if (sizeOf(blocks) !== manifest.archiveSize) {
      throw new Error("UI block map size differs from manifest");
    }
    const known = new Map<string, Buffer>();
    let start = 0;
    for (const { size, sha256: digest } of cut(base)) {
      known.set(digest, base.subarray(start, (start += size)));
    }
    const here = blocks.map(({ size, sha256: digest }) => {
      const block = known.get(digest);
      return block?.length === size ? block : undefined;
    });
    if (!here.some(Boolean)) return undefined;

    const pieces: Buffer[] = [];
    let downloaded = 0;
    let ranges = 0;
    let offset = 0;
    for (let at = 0; at < blocks.length;) {
      const block = here[at];
      if (block) {
        pieces.push(block);
        offset += block.length;
        at += 1;
        continue;
      }
      const next = here.findIndex((other, index) => index > at && other !== undefined);
      const missing = blocks.slice(at, next < 0 ? undefined : next);
      if (++ranges > mostRanges) throw new Error("Fragmented UI delta");
      const range = await this.#range(manifest, offset, missing);
      pieces.push(range);
      downloaded += range.length;
      offset += range.length;
      at += missing.length;
    }
    const archive = Buffer.concat(pieces);
    return { archive, downloaded, reused: archive.length - downloaded };
  }

  async #blockMap(manifest: OtaManifest) {
    const { archiveUrl, archiveSha256, archiveSize } = manifest;
    const ofContent = await this.#get(`${archiveUrl}.blockmap2.json`);
    if (ofContent.ok) {
      const text = (await readBody(ofContent, longestContentMap)).toString();
      const map = contentMapSchema.parse(JSON.parse(text));
      if (map.archiveSha256 !== archiveSha256) throw new Error("Invalid content block map");
      return { blocks: map.blocks, cut: contentBlocks };
    }
    await ofContent.body?.cancel();
    const fixed = await this.#get(`${archiveUrl}.blockmap.json`);
    const text = (await readBody(fixed, longestFixedMap)).toString();
    const map = fixedMapSchema.parse(JSON.parse(text));
    const isWhole = map.blocks.length === Math.ceil(archiveSize / UI_BLOCK_SIZE);
    if (map.archiveSha256 !== archiveSha256 || !isWhole) throw new Error("Invalid fixed block map");
    const blocks = map.blocks.map((digest, index) => ({
      size: Math.min(UI_BLOCK_SIZE, archiveSize - index * UI_BLOCK_SIZE),
      sha256: digest,
    }));
    return { blocks, cut: fixedBlocks };
  }

  async #range(manifest: OtaManifest, start: number, blocks: readonly Block[]): Promise<Buffer> {
    const size = sizeOf(blocks);
    const span = `${start}-${start + size - 1}`;
    const response = await this.#get(manifest.archiveUrl, { Range: `bytes=${span}` });
    const told = response.headers.get("content-range");
    if (response.status !== 206 || told !== `bytes ${span}/${manifest.archiveSize}`) {
      await response.body?.cancel();
      throw new Error("HTTP range unavailable");
    }
    const range = await readBody(response, size);
    if (range.length !== size) throw new Error("Incomplete UI range");
    let at = 0;
    for (const block of blocks) {
      if (sha256(range.subarray(at, (at += block.size))) !== block.sha256) {
        throw new Error("UI range checksum failed");
      }
    }
    return range;
  }

  #get(address: string, headers: Record<string, string> = {}): Promise<Response> {
    return fetch(address, {
      headers,
      redirect: "error",
      credentials: "omit",
      signal: AbortSignal.any([this.#signal, AbortSignal.timeout(limitMs)]),
    });
  }
}

const sizeOf = (blocks: readonly Block[]) => blocks.reduce((sum, { size }) => sum + size, 0);

async function readBody(response: Response, maximumBytes: number): Promise<Buffer> {
  const { ok, body, headers } = response;
  const told = headers.get("content-length");
  const isFitting = told === null || (/^\d+$/.test(told) && Number(told) <= maximumBytes);
  if (!ok || !body || !isFitting) {
    await body?.cancel();
    throw new Error("Invalid UI download");
  }
  const bytes = await readAtMost(response, maximumBytes);
  if (!bytes) throw new Error("UI download exceeds limit");
  return bytes;
}
