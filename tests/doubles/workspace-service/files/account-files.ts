import type { BlobStore, Upload } from "./blob-store.ts";

/** An account's part of the blob store. */
export class AccountFiles {
  readonly #root: string;
  readonly #blobs: BlobStore;

  constructor(uid: string, blobs: BlobStore) {
    this.#root = `/zundra-workspaces/tenants/${encodeURIComponent(uid)}/`;
    this.#blobs = blobs;
  }

  get usedBytes(): number {
    return this.#blobs.sizeOf(this.#root);
  }

  read(path: string): Buffer | undefined {
    return this.#blobs.read(this.#root + path);
  }

  write(path: string, bytes: Buffer): void {
    this.#blobs.write(this.#root + path, bytes);
  }

  move(from: string, to: string): void {
    this.#blobs.move(this.#root + from, this.#root + to);
  }

  download(path: string): string {
    return this.#blobs.download(this.#root + path);
  }

  upload(path: string, size: number, sha256: string): Upload {
    return this.#blobs.upload(this.#root + path, size, sha256);
  }

  /** What is known by its hash alone. */
  readObject(sha256: string): Buffer | undefined {
    return this.read(objectPath(sha256));
  }

  writeObject(sha256: string, bytes: Buffer): void {
    this.write(objectPath(sha256), bytes);
  }

  downloadObject(sha256: string): string {
    return this.download(objectPath(sha256));
  }

  uploadObject(sha256: string, size: number): Upload {
    return this.upload(objectPath(sha256), size, sha256);
  }
}

const objectPath = (sha256: string) => `cas/${sha256.slice(0, 2)}/${sha256}`;
