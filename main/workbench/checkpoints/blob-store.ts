import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { open, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { makeParentFolders, moveOver, replaceFile } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import { quickBytes } from "@zundra/system/steps";

/** One that is needed again counts as new. Noting that at each turn would take longer than looking. */
const freshMs = 24 * 60 * 60 * 1000;

/** Keeps every file version once, under the hash of its content, until no record names it any more. */
export class BlobStore {
  readonly folder: string;
  /** Grows whenever somebody relies on a content. */
  uses = 0;
  /** Where contents are written first. What a killed program left there goes at the next start. */
  readonly #unfinished: string;

  constructor(root: string) {
    this.folder = join(root, "checkpoints", "blobs");
    this.#unfinished = join(root, "checkpoints", "unfinished");
    rmSync(this.#unfinished, { recursive: true, force: true });
    for (const folder of [this.folder, this.#unfinished]) {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
    }
  }

  blobPath(hash: string): string {
    return join(this.folder, hash.slice(0, 2), hash);
  }

  /**
   * Whether the content is there in full. Thousands of files are stored at the start of a turn, so they are
   * not flushed; a power cut can leave one short, and then it is written again.
   */
  has(hash: string, size: number): boolean {
    this.uses += 1;
    const path = this.blobPath(hash);
    const status = statSync(path, { throwIfNoEntry: false });
    if (status?.size !== size) return false;
    const now = new Date();
    if (now.getTime() - status.mtimeMs > freshMs) utimesSync(path, now, now);
    return true;
  }

  async writeBlob(bytes: Uint8Array): Promise<string> {
    const hash = sha256(bytes);
    if (this.has(hash, bytes.length)) return hash;
    const path = this.blobPath(hash);
    const temporary = join(this.#unfinished, randomUUID());
    const options = { flag: "wx", mode: 0o600 };
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    try {
      if (bytes.length > quickBytes) await writeFile(temporary, bytes, options);
      else writeFileSync(temporary, bytes, options);
      moveOver(temporary, path);
    } finally {
      rmSync(temporary, { force: true });
    }
    return hash;
  }

  /** Keeps content that is about to be replaced elsewhere: whole, and safe from a power cut. */
  async secure(bytes: Uint8Array): Promise<void> {
    this.uses += 1;
    const hash = sha256(bytes);
    const path = this.blobPath(hash);
    if (this.readBlob(hash) === null) {
      makeParentFolders(path);
      replaceFile(path, bytes, { temporaryPath: join(this.#unfinished, hash) });
      return;
    }
    const file = await open(path, "r+");
    try {
      await file.sync();
    } finally {
      await file.close();
    }
  }

  /** The content, or null when it is missing or damaged. */
  readBlob(hash: string | null): Buffer | null {
    if (hash === null || !/^[0-9a-f]{64}$/.test(hash)) return null;
    try {
      const bytes = readFileSync(this.blobPath(hash));
      return sha256(bytes) === hash ? bytes : null;
    } catch {
      return null;
    }
  }

  /** The content as text, or null when it is none: decoding other bytes would not give them back. */
  readText(hash: string | null): string | null {
    const bytes = this.readBlob(hash);
    return bytes && decodeText(bytes);
  }
}

export function decodeText(bytes: Uint8Array): string | null {
  try {
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return null;
  }
}
