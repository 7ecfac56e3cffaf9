import { Refusal } from "../transport/refusal.ts";
import type { BlobStore, Upload } from "./blob-store.ts";
import type { StoredObject } from "./manifest-objects.ts";

/** An account's part of the blob store. */
export class AccountFiles {
  readonly #root: string;
  readonly #blobs: BlobStore;
  readonly #hasRoom: (bytes: number) => boolean;

  constructor(uid: string, blobs: BlobStore, hasRoom: (bytes: number) => boolean) {
    this.#hasRoom = hasRoom;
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
    this.#expectRoom(size);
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

  /** Where to send those that aren't there yet. */
  uploadObjects(objects: readonly StoredObject[]): (StoredObject & Upload)[] {
    const missing = objects.filter(({ sha256 }) => !this.readObject(sha256));
    if (missing.length > 0) this.#expectRoom(missing.reduce((sum, { size }) => sum + size, 0));
    return missing.map((object) => {
      const { sha256, size } = object;
      return { ...object, ...this.#blobs.upload(this.#root + objectPath(sha256), size, sha256) };
    });
  }

  /** Without room nothing comes in; what is there can be read, and taken out. */
  #expectRoom(bytes: number): void {
    if (!this.#hasRoom(bytes)) throw new Refusal(413, "storage_quota_exceeded");
  }
}

const objectPath = (sha256: string) => `cas/${sha256.slice(0, 2)}/${sha256}`;
