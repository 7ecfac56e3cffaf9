import { sha256 } from "@noble/hashes/sha2.js";
import { fastCDC } from "@zundra/protocol/chunks";
import type { ChunkRef, ManifestEntry, ManifestPack } from "@zundra/protocol/manifest";
import { fitsIntoPack, isCompressedKind, layPack, memberBytes } from "@zundra/protocol/packs";
import { portablePathSchema } from "@zundra/protocol/schemas";
import { credentialPath, credentialScanner } from "@zundra/protocol/secrets";
import { piecesOf, toHex } from "../bytes.ts";
import type { FolderEntry } from "./folder-entries.ts";
import { loadZstd } from "./load-zstd.ts";

const MiB = 1024 * 1024;
const mostEntries = 5000;
const mostBytes = 100 * MiB;
const smallFile = 2 * MiB;
const zstdLevel = 3;

export interface PackedFolder {
  entries: ManifestEntry[];
  packs: ManifestPack[];
  /** Everything that the service may ask for, by its hash. */
  objects: Map<string, Blob>;
}

interface ReadFile {
  sha256: string;
  chunks: ChunkRef[];
}

/** Describes a folder as the service keeps it, without its secrets. Small files lie together in archives. */
export async function packFolder(
  found: AsyncIterable<FolderEntry> | Iterable<FolderEntry>,
): Promise<PackedFolder> {
  const packer = new Packer();
  for await (const entry of found) {
    if (credentialPath(entry.path)) continue;
    if (packer.entries.length === mostEntries) {
      throw new Error("Reference folders can include up to 5,000 files.");
    }
    const relPath = portablePathSchema.parse(entry.path);
    if ("file" in entry) await packer.add(relPath, entry.file);
    else packer.entries.push({ relPath, tier: "D", size: 0, mode: 0o755, mtimeMs: 0 });
  }
  return packer.finish();
}

class Packer implements PackedFolder {
  readonly entries: ManifestEntry[] = [];
  readonly packs: ManifestPack[] = [];
  readonly objects = new Map<string, Blob>();
  readonly #places = new Map<string, { packSha256: string; offset: number }>();
  /** Of the open archive, by hash. */
  #open = new Map<string, Uint8Array>();
  #taken = 0;
  #total = 0;

  async add(relPath: string, file: File): Promise<void> {
    const read = await readFile(file);
    if (!read) return;
    const { size } = file;
    const facts = { relPath, size, mode: 0o644, mtimeMs: file.lastModified, sha256: read.sha256 };
    if (size >= smallFile) {
      const { chunks } = read;
      this.entries.push({ ...facts, tier: "C", ...(chunks.length > 1 && { chunks }) });
      for (const part of chunks) {
        this.#keep(part.sha256, file.slice(part.offset, part.offset + part.size));
      }
      return;
    }
    this.entries.push({ ...facts, tier: "A" });
    if (this.#open.has(read.sha256) || this.#places.has(read.sha256)) return;
    if (isCompressedKind(relPath)) this.#keep(read.sha256, file);
    else await this.#pack(read.sha256, file);
  }

  async finish(): Promise<PackedFolder> {
    if (this.#open.size > 0) await this.#close();
    for (const entry of this.entries) {
      if (entry.tier === "A") Object.assign(entry, this.#places.get(entry.sha256));
    }
    return this;
  }

  async #pack(hash: string, file: File): Promise<void> {
    if (this.#open.size > 0 && !fitsIntoPack(this.#taken, file.size)) await this.#close();
    this.#open.set(hash, new Uint8Array(await file.arrayBuffer()));
    this.#taken += memberBytes(file.size);
  }

  async #close(): Promise<void> {
    const members = Array.from(this.#open, ([hash, bytes]) => ({ sha256: hash, bytes }));
    const { tar, offsets } = layPack(members);
    this.#open = new Map();
    this.#taken = 0;
    const compress = await loadZstd();
    const bytes = compress(tar, zstdLevel) as Uint8Array<ArrayBuffer>;
    const packSha256 = toHex(sha256(bytes));
    this.packs.push({
      sha256: packSha256,
      size: bytes.length,
      decodedSize: tar.length,
      codec: "zstd",
    });
    for (const [hash, offset] of offsets) this.#places.set(hash, { packSha256, offset });
    this.#keep(packSha256, new Blob([bytes]));
  }

  #keep(hash: string, blob: Blob): void {
    if (this.objects.has(hash)) return;
    this.objects.set(hash, blob);
    this.#total += blob.size;
    if (this.#total > mostBytes) {
      throw new Error("Reference folders can use up to 100 MiB of compressed cloud storage.");
    }
  }
}

/** Reads a file once; nothing of one that holds a secret. */
async function readFile(file: File): Promise<ReadFile | undefined> {
  const whole = sha256.create();
  const scanner = credentialScanner();
  const chunks: ChunkRef[] = [];
  let offset = 0;
  for await (const bytes of fastCDC(piecesOf(file.stream()))) {
    if (scanner.push(bytes)) return undefined;
    whole.update(bytes);
    chunks.push({ sha256: toHex(sha256(bytes)), size: bytes.length, offset });
    offset += bytes.length;
  }
  if (offset !== file.size) throw new Error("The reference folder changed during preparation.");
  return { sha256: toHex(whole.digest()), chunks };
}
