import { randomUUID } from "node:crypto";
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import type { CasManifest, GitState, ManifestEntry, ManifestPack } from "@zundra/protocol/manifest";
import { fitsIntoPack, isCompressedKind, layPack, memberBytes } from "@zundra/protocol/packs";
import { sha256 } from "@zundra/system/sha256";
import { BridgeError } from "../../context.ts";
import { byPath, type EntryMap, type FolderEntry, sameEntry } from "./entries.ts";
import { seal, type StoreKey } from "./envelopes.ts";
import type { LocalContent, Part } from "./local-content.ts";

/** Above that, small packs are made anew from what is still in use of them. */
const mostSmallPacks = 128;
const smallPackBytes = 4 * 1024 * 1024;
const largestPacked = 2 * 1024 * 1024;

/** Where the bytes of an object lie until the service has them. */
export type ObjectPlace = { staged: string; offset: number } | { entry: FolderEntry; part: Part };

export interface PreparedManifest {
  document: CasManifest;
  /** Everything that the service may ask for, by its hash. */
  objects: Map<string, ObjectPlace>;
}

export interface PrepareOptions {
  workspaceId: string;
  baseRevision: string | null;
  entries: EntryMap;
  gitState?: GitState | undefined;
  /** Of the repository's history, if it has to go up. */
  gitObjects?: ReadonlyMap<string, ObjectPlace> | undefined;
  /** What the cloud has now: what is as it is there isn't packed or encrypted again. */
  previous: CasManifest | undefined;
  content: LocalContent;
  staging: string;
  storeKey: StoreKey;
}

/** Writes down a folder as the service keeps it. */
export async function prepareManifest(options: PrepareOptions): Promise<PreparedManifest> {
  const { workspaceId, baseRevision, previous, gitState } = options;
  const former = byPath(previous?.entries ?? []);
  const objects = new Map<string, ObjectPlace>(options.gitObjects);
  const entries: ManifestEntry[] = [];
  for (const entry of options.entries.values()) {
    const known = former.get(entry.relPath);
    entries.push(await describe(entry, known, options, objects));
  }
  const packs = packSmallFiles(entries, previous, options, objects);
  const document: CasManifest = {
    formatVersion: 3,
    workspaceId,
    baseRevision,
    entries,
    ...(packs.length > 0 && { packs }),
    ...(gitState && { gitState }),
  };
  return { document, objects };
}

/** Says of each small file in which pack it lies, and makes those that the cloud hasn't yet. */
export function packSmallFiles(
  entries: ManifestEntry[],
  previous: CasManifest | undefined,
  places: Pick<PrepareOptions, "content" | "staging">,
  objects: Map<string, ObjectPlace>,
): ManifestPack[] {
  const away = entries.filter((entry) => !places.content.isHere(entry));
  const kept = new KeptPacks(previous, entries, away);
  const packer = new Packer(places, objects);
  for (const [index, entry] of entries.entries()) {
    if (entry.tier !== "A") continue;
    const place = kept.placeOf(entry.sha256);
    const isThere = entry.packSha256 === place?.packSha256 && entry.offset === place?.offset;
    if (place && isThere) continue;
    const { packSha256: _, offset: __, ...rest } = entry;
    const moved = { ...rest, ...place };
    entries[index] = moved;
    if (place) continue;
    const isAlone = entry.size >= largestPacked || isCompressedKind(entry.relPath);
    if (isAlone) addWhole(moved, objects);
    else packer.add(moved);
  }
  packer.finish();
  return [...kept.used(), ...packer.packs];
}

async function describe(
  entry: FolderEntry,
  known: ManifestEntry | undefined,
  { workspaceId, content, staging, storeKey }: PrepareOptions,
  objects: Map<string, ObjectPlace>,
): Promise<ManifestEntry> {
  const { relPath, mtimeMs, size, sha256 = "", chunks } = entry;
  if (known && sameEntry(known, entry)) {
    if (known.tier === "C") addPieces(known, entry, objects);
    return known;
  }
  const mode = process.platform === "win32" ? (known?.mode ?? 0o644) : entry.mode;
  const facts = { relPath, mode, mtimeMs };
  switch (entry.tier) {
    case "A":
      return { ...facts, tier: "A", size, sha256 };
    case "C": {
      const described = { ...facts, tier: "C" as const, size, sha256, ...(chunks && { chunks }) };
      addPieces(described, entry, objects);
      return described;
    }
    case "E": {
      if (known?.tier === "E" && known.sha256 === sha256 && known.size === size) {
        return { ...known, ...facts };
      }
      const read = (take: (bytes: Buffer) => void) => content.read(entry, take);
      const place = { workspaceId, path: relPath };
      const { file, ...envelope } = await seal(read, place, staging, storeKey);
      const parts = envelope.chunks ?? [{ sha256: envelope.ciphertextSha256, offset: 0 }];
      for (const part of parts) objects.set(part.sha256, { staged: file, offset: part.offset });
      return { ...facts, tier: "E", size, sha256, aadPath: relPath, ...envelope };
    }
    case "D":
      return { ...facts, tier: "D", size: 0 };
    case "L":
      return { ...facts, tier: "L", size: 0, target: entry.target ?? "" };
    default:
      // Only folders of an older kind have others.
      throw new BridgeError("workspace_sync_incomplete");
  }
}

function addPieces(
  { sha256, size, chunks }: Extract<ManifestEntry, { tier: "C" }>,
  entry: FolderEntry,
  objects: Map<string, ObjectPlace>,
): void {
  for (const part of chunks ?? [{ sha256, size, offset: 0 }]) {
    objects.set(part.sha256, { entry, part });
  }
}

const addWhole = (
  entry: Extract<ManifestEntry, { tier: "A" }>,
  objects: Map<string, ObjectPlace>,
): void => {
  const { sha256, size } = entry;
  objects.set(sha256, { entry, part: { sha256, size, offset: 0 } });
};

const isSmall = ({ decodedSize }: ManifestPack) => decodedSize < smallPackBytes;

/** The packs of the last revision, as far as it is worth keeping them. */
class KeptPacks {
  readonly #places = new Map<string, { packSha256: string; offset?: number }>();
  readonly #packs = new Map<string, ManifestPack>();
  readonly #used = new Set<string>();

  /** The content of those in `away` can't be packed again. */
  constructor(
    previous: CasManifest | undefined,
    now: readonly ManifestEntry[],
    away: readonly ManifestEntry[],
  ) {
    const needed = new Set(away.map((entry) => entry.tier === "A" && entry.packSha256));
    const wanted = new Set(now.map((entry) => (entry.tier === "A" ? entry.sha256 : undefined)));
    const live = new Map<string, number>();
    const seen = new Set<string>();
    for (const entry of previous?.entries ?? []) {
      if (entry.tier !== "A" || !entry.packSha256 || !wanted.has(entry.sha256)) continue;
      if (seen.has(entry.sha256)) continue;
      seen.add(entry.sha256);
      const { packSha256, offset } = entry;
      this.#places.set(entry.sha256, { packSha256, ...(offset !== undefined && { offset }) });
      live.set(packSha256, (live.get(packSha256) ?? 0) + memberBytes(entry.size));
    }
    const packs = previous?.packs ?? [];
    const hasManySmall = packs.filter(isSmall).length > mostSmallPacks;
    for (const pack of packs) {
      const isMostlyWaste = (live.get(pack.sha256) ?? 0) < pack.decodedSize / 4;
      const isWorthIt = !(hasManySmall && isSmall(pack)) && !isMostlyWaste;
      if (isWorthIt || needed.has(pack.sha256)) this.#packs.set(pack.sha256, pack);
    }
  }

  placeOf(hash: string): { packSha256: string; offset?: number } | undefined {
    const place = this.#places.get(hash);
    if (!place || !this.#packs.has(place.packSha256)) return undefined;
    this.#used.add(place.packSha256);
    return place;
  }

  used(): ManifestPack[] {
    return [...this.#packs.values()].filter((pack) => this.#used.has(pack.sha256));
  }
}

type SmallFile = Extract<ManifestEntry, { tier: "A" }>;

/** Puts small files together, so that not each of them needs a request. */
class Packer {
  readonly packs: ManifestPack[] = [];
  readonly #options: Pick<PrepareOptions, "content" | "staging">;
  readonly #objects: Map<string, ObjectPlace>;
  readonly #places = new Map<string, { packSha256: string; offset: number }>();
  /** Of the open pack, by hash. */
  #open = new Map<string, Buffer>();
  #taken = 0;
  readonly #waiting: SmallFile[] = [];

  constructor(
    options: Pick<PrepareOptions, "content" | "staging">,
    objects: Map<string, ObjectPlace>,
  ) {
    this.#options = options;
    this.#objects = objects;
  }

  add(entry: SmallFile): void {
    this.#waiting.push(entry);
    if (this.#open.has(entry.sha256) || this.#places.has(entry.sha256)) return;
    if (this.#open.size > 0 && !fitsIntoPack(this.#taken, entry.size)) this.#close();
    this.#open.set(entry.sha256, this.#options.content.readWhole(entry));
    this.#taken += memberBytes(entry.size);
  }

  finish(): void {
    if (this.#open.size > 0) this.#close();
    for (const entry of this.#waiting) Object.assign(entry, this.#places.get(entry.sha256));
  }

  #close(): void {
    const { tar, offsets } = layPack(
      Array.from(this.#open, ([hash, bytes]) => ({ sha256: hash, bytes })),
    );
    // The same files always give the same pack.
    const bytes = gzipSync(tar, { level: 1 });
    const pack = { sha256: sha256(bytes), size: bytes.length, decodedSize: tar.length };
    const staged = join(this.#options.staging, `${randomUUID()}.pack`);
    writeFileSync(staged, bytes, { flag: "wx", mode: 0o600 });
    const earlier = this.#objects.get(pack.sha256);
    if (earlier && "staged" in earlier) rmSync(earlier.staged, { force: true });
    this.#objects.set(pack.sha256, { staged, offset: 0 });
    this.packs.push({ ...pack, codec: "gzip" });
    for (const [hash, offset] of offsets) {
      this.#places.set(hash, { packSha256: pack.sha256, offset });
    }
    this.#open = new Map();
    this.#taken = 0;
  }
}
