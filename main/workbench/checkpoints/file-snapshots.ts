import { lstatSync, readdirSync, readFileSync, statSync, type Dirent, type Stats } from "node:fs";
import { dirname, join } from "node:path";
import { legacyZundra } from "@zundra/protocol/engine-identity";
import type { BlobStore } from "./blob-store.ts";

const maximumFileBytes = 4 * 1024 * 1024;
const maximumDepth = 7;
const maximumFiles = 4000;
const maximumCached = 8192;

/** A change within one tick of the file system's clock leaves no trace in a file's times. */
const clockTickMs = 20;

const ignoredNames = new Set([
  ".DS_Store",
  ".git",
  "node_modules",
  "dist",
  "out",
  "build",
  ".next",
  ".turbo",
  "coverage",
  "__pycache__",
  ".venv",
  "venv",
  "target",
  "renderer-dist",
  ".cache",
  ".gradle",
  ".parcel-cache",
  ".svelte-kit",
]);

export interface FileSnapshot {
  /** Something stands at the path, whether or not its content could be stored. */
  exists: boolean;
  /** The stored content; null when there is none, or when it is too large, unreadable or not on this computer. */
  hash: string | null;
  /** Permission bits; only beside a hash. */
  mode?: number;
}

/** What was found below a folder, with what is needed to tell a missing file from one that was not looked at. */
export class FolderSnapshot {
  readonly files = new Map<string, FileSnapshot>();
  /** Folders, links and the like that were reached, by whether everything in them was looked at. */
  readonly reached = new Map<string, boolean>();

  /** Whether there was certainly no file at `path`. */
  lacks(path: string): boolean {
    if (this.files.has(path)) return false;
    for (let place = path; ; place = dirname(place)) {
      const complete = this.reached.get(place);
      if (complete !== undefined) return complete;
      if (this.files.has(place) || dirname(place) === place) return false;
    }
  }
}

export type CloudPlaceholderTest = (path: string, status: Stats) => boolean;

interface CachedSnapshot {
  stamp: string;
  size: number;
  hash: string;
}

/** Records what files contain, and keeps each content that it records. */
export class FileSnapshots {
  readonly #blobs: BlobStore;
  readonly #isCloudPlaceholder: CloudPlaceholderTest;
  readonly #cache = new Map<string, CachedSnapshot>();

  constructor(blobs: BlobStore, isCloudPlaceholder: CloudPlaceholderTest) {
    this.#blobs = blobs;
    this.#isCloudPlaceholder = isCloudPlaceholder;
  }

  /** Follows links, and never fails: what can't be read has no hash. */
  snapshotFile(path: string): FileSnapshot {
    try {
      const status = statSync(path);
      const hash = this.#store(path, status);
      return hash === null
        ? { exists: true, hash }
        : { exists: true, hash, mode: status.mode & 0o777 };
    } catch {
      this.#cache.delete(path);
      return { exists: isTaken(path), hash: null };
    }
  }

  walkDirectory(path: string): FolderSnapshot {
    const snapshot = new FolderSnapshot();
    this.#visit(path, 0, snapshot);
    return snapshot;
  }

  forget(path: string): void {
    this.#cache.delete(path);
  }

  #store(path: string, status: Stats): string | null {
    if (!status.isFile() || status.size > maximumFileBytes) return null;
    if (this.#isCloudPlaceholder(path, status)) return null;
    const { mtimeMs, ctimeMs, size, ino, mode } = status;
    const stamp = [mtimeMs, ctimeMs, size, ino, mode].join();
    const cached = this.#cache.get(path);
    if (cached?.stamp === stamp && this.#blobs.has(cached.hash, cached.size)) return cached.hash;

    const bytes = readFileSync(path);
    if (bytes.length > maximumFileBytes) return null;
    const hash = this.#blobs.writeBlob(bytes);
    if (Date.now() - ctimeMs > clockTickMs) this.#remember(path, { stamp, size, hash });
    else this.#cache.delete(path);
    return hash;
  }

  #remember(path: string, snapshot: CachedSnapshot): void {
    this.#cache.set(path, snapshot);
    const [oldest] = this.#cache.keys();
    if (this.#cache.size > maximumCached && oldest !== undefined) this.#cache.delete(oldest);
  }

  #visit(folder: string, depth: number, snapshot: FolderSnapshot): void {
    const { files, reached } = snapshot;
    const entries = depth > maximumDepth ? undefined : listFolder(folder);
    reached.set(folder, entries !== undefined);
    for (const entry of entries ?? []) {
      const path = join(folder, entry.name);
      if (files.size >= maximumFiles) {
        reached.set(folder, false);
        return;
      }
      if (isIgnored(entry.name)) reached.set(path, false);
      else if (entry.isDirectory()) this.#visit(path, depth + 1, snapshot);
      else if (entry.isFile()) files.set(path, this.snapshotFile(path));
      // Links are followed only where an agent names them.
      else reached.set(path, false);
    }
  }
}

function listFolder(path: string): Dirent[] | undefined {
  try {
    return readdirSync(path, { withFileTypes: true });
  } catch {
    return undefined;
  }
}

function isIgnored(name: string): boolean {
  return (
    ignoredNames.has(name) ||
    name.startsWith(".zundra") ||
    name.startsWith(legacyZundra.checkpointPrefix)
  );
}

function isTaken(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    // The way to it is closed; what may be there is left alone.
    return true;
  }
}
