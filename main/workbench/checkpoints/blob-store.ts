import { createHash } from "node:crypto";
import { mkdirSync, readFileSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { replaceFile } from "@zundra/system/replace-file";

export function sha256(bytes: string | Uint8Array): string {
  return createHash("sha256").update(bytes).digest("hex");
}

/** Keeps every file version once, under the hash of its content. Nothing is ever changed or removed. */
export class BlobStore {
  readonly #folder: string;

  constructor(root: string) {
    this.#folder = join(root, "checkpoints", "blobs");
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
  }

  blobPath(hash: string): string {
    return join(this.#folder, hash.slice(0, 2), hash);
  }

  /**
   * Whether the content is there in full. Thousands of files are stored at the start of a turn, so they are
   * not flushed; a power cut can leave one short, and then it is written again.
   */
  has(hash: string, size: number): boolean {
    return statSync(this.blobPath(hash), { throwIfNoEntry: false })?.size === size;
  }

  writeBlob(bytes: Uint8Array): string {
    const hash = sha256(bytes);
    if (!this.has(hash, bytes.length)) {
      const path = this.blobPath(hash);
      mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
      replaceFile(path, bytes, { flush: false });
    }
    return hash;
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
