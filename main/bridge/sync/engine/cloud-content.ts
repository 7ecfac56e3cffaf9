import { createHash, randomUUID } from "node:crypto";
import { closeSync, createReadStream, openSync, readFileSync, readSync, rmSync } from "node:fs";
import { join } from "node:path";
import { consumeSourcePack } from "@zundra/gateway/source-packs";
import type { CasManifest, ManifestEntry, ManifestPack } from "@zundra/protocol/manifest";
import * as z from "zod/mini";
import { BridgeError } from "../../context.ts";
import { createFile, writeAll } from "../../worker/file-reads.ts";
import { openEnvelope } from "./envelopes.ts";
import type { SyncService } from "./sync-service.ts";

const pieceBytes = 1024 * 1024;
const keptPacks = 2;

const blobAddress = z.object({ url: z.string() });

type StoredEntry = Extract<ManifestEntry, { tier: "A" | "C" | "E" }>;
interface StoredPart {
  sha256: string;
  size: number;
}

export interface CloudContentOptions {
  service: SyncService;
  /** Of the workspace's requests. */
  path: string;
  staging: string;
  manifest: CasManifest;
  packUrls: Readonly<Record<string, string>>;
}

const damaged = () => new BridgeError("workspace_integrity");

/** Fetches what the files of one revision hold, and proves every byte of it. */
export class CloudContent {
  readonly #options: CloudContentOptions;
  readonly #packs: ReadonlyMap<string, ManifestPack>;
  readonly #unpacked = new Map<string, ReadonlyMap<string, Buffer>>();

  constructor(options: CloudContentOptions) {
    this.#options = options;
    this.#packs = new Map(options.manifest.packs?.map((pack) => [pack.sha256, pack]));
  }

  async read(entry: ManifestEntry): Promise<Buffer> {
    const file = await this.stage(entry);
    try {
      return readFileSync(file);
    } finally {
      rmSync(file, { force: true });
    }
  }

  /** Writes the content to a new private file. Whoever asked removes it. */
  async stage(entry: ManifestEntry): Promise<string> {
    if (entry.tier !== "A" && entry.tier !== "C" && entry.tier !== "E") {
      throw new BridgeError("not_a_file");
    }
    const path = this.#newFile();
    const file = createFile(path);
    try {
      const { sha256, size } = entry;
      const meter = new ExactMeter({ sha256, size });
      const put = (bytes: Buffer) => {
        meter.add(bytes);
        writeAll(file, bytes);
      };
      await this.#fetch(entry, put);
      meter.finish();
      return path;
    } catch (error) {
      rmSync(path, { force: true });
      throw error;
    } finally {
      closeSync(file);
    }
  }

  async #fetch(entry: StoredEntry, put: (bytes: Buffer) => void): Promise<void> {
    const pack = entry.tier === "A" ? this.#packs.get(entry.packSha256 ?? "") : undefined;
    if (pack) {
      const bytes = (await this.#unpack(pack)).get(entry.sha256);
      if (!bytes) throw damaged();
      put(bytes);
      return;
    }
    if (entry.tier !== "E") {
      const parts = entry.tier === "C" ? entry.chunks : undefined;
      for (const part of parts ?? [entry]) await this.#fetchPart(part, put);
      return;
    }
    const { service, path, manifest } = this.#options;
    const { envelopeId, ciphertextSha256: sha256, ciphertextSize: size } = entry;
    const place = { workspaceId: manifest.workspaceId, path: entry.aadPath ?? entry.relPath };
    const decipher = await openEnvelope(service, path, place, envelopeId);
    for (const part of entry.chunks ?? [{ sha256, size }]) {
      await this.#fetchPart(part, (bytes) => put(decipher.update(bytes)));
    }
    try {
      put(decipher.final());
    } catch (error) {
      throw new BridgeError("workspace_integrity", { cause: error });
    }
  }

  async #fetchPart({ sha256, size }: StoredPart, put: (bytes: Buffer) => void): Promise<void> {
    const { service, path } = this.#options;
    const { url } = blobAddress.parse(await service.api(`${path}/blobs/${sha256}`));
    const part = this.#newFile();
    try {
      if (!(await service.download(url, size, part)))
        throw new BridgeError("invalid_workspace_blob");
      const meter = new ExactMeter({ sha256, size });
      readPieces(part, (bytes) => {
        meter.add(bytes);
        put(bytes);
      });
      meter.finish();
    } finally {
      rmSync(part, { force: true });
    }
  }

  async #unpack(pack: ManifestPack): Promise<ReadonlyMap<string, Buffer>> {
    const known = this.#unpacked.get(pack.sha256);
    if (known) return known;
    const { service, packUrls } = this.#options;
    const url = Object.hasOwn(packUrls, pack.sha256) ? packUrls[pack.sha256] : undefined;
    const file = this.#newFile();
    const members = new Map<string, Buffer>();
    try {
      if (url === undefined || !(await service.download(url, pack.size, file))) {
        throw new BridgeError("invalid_workspace_pack");
      }
      await consumeSourcePack(createReadStream(file), pack, (hash, bytes) => {
        members.set(hash, bytes);
      });
    } catch (error) {
      if (error instanceof BridgeError) throw error;
      throw new BridgeError("workspace_integrity", { cause: error });
    } finally {
      rmSync(file, { force: true });
    }
    for (const old of this.#unpacked.keys()) {
      if (this.#unpacked.size >= keptPacks) this.#unpacked.delete(old);
    }
    this.#unpacked.set(pack.sha256, members);
    return members;
  }

  #newFile(): string {
    return join(this.#options.staging, `${randomUUID()}.blob`);
  }
}

function readPieces(path: string, take: (bytes: Buffer) => void): void {
  const file = openSync(path, "r");
  try {
    for (;;) {
      const buffer = Buffer.allocUnsafe(pieceBytes);
      const length = readSync(file, buffer);
      if (length === 0) return;
      take(buffer.subarray(0, length));
    }
  } finally {
    closeSync(file);
  }
}

/** Fails as soon as it is sure that these aren't the promised bytes. */
class ExactMeter {
  readonly #expected: StoredPart;
  readonly #hash = createHash("sha256");
  #size = 0;

  constructor(expected: StoredPart) {
    this.#expected = expected;
  }

  add(bytes: Buffer): void {
    this.#size += bytes.length;
    if (this.#size > this.#expected.size) throw damaged();
    this.#hash.update(bytes);
  }

  finish(): void {
    const { sha256, size } = this.#expected;
    if (this.#size !== size || this.#hash.digest("hex") !== sha256) throw damaged();
  }
}
