import { lstatSync, readFileSync, statSync, type Stats } from "node:fs";
import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { legacyZundra } from "@zundra/protocol/engine-identity";
import { listFolder } from "@zundra/system/list-folder";
import { nextStep, quickBytes } from "@zundra/system/steps";
import { skippedFolders } from "../files/skipped-folders.ts";
import type { CloudFiles } from "../../platform/cloud-placeholders.ts";
import type { BlobStore } from "./blob-store.ts";

const maximumFileBytes = 4 * 1024 * 1024;
const maximumDepth = 7;
/** So many files are kept; of others it is only known whether they have changed. */
const maximumKept = 4000;
const maximumListed = 20_000;
const maximumCached = 8192;

/** Some file systems tell times in steps of two seconds: a second change within one leaves no trace. */
export const clockTickMs = 2000;

const ignoredNames = new Set([
  ...skippedFolders,
  ".DS_Store",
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
  /** Tells whether a file without a hash is still the same. */
  stamp?: string;
}

export const isSameFile = (one: FileSnapshot, other: FileSnapshot): boolean =>
  one.exists === other.exists && one.hash === other.hash && one.stamp === other.stamp;

/** What was found below a folder, with what is needed to tell a missing file from one that was not looked at. */
export class FolderSnapshot {
  readonly files: Map<string, FileSnapshot>;
  /** Folders, links and the like that were reached, by whether everything in them was looked at. */
  readonly reached: Map<string, boolean>;

  constructor(files: [string, FileSnapshot][] = [], reached: [string, boolean][] = []) {
    this.files = new Map(files);
    this.reached = new Map(reached);
  }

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

interface CachedSnapshot {
  stamp: string;
  hash: string;
}

/** Records what files contain, and keeps each content that it records. */
export class FileSnapshots {
  readonly #blobs: BlobStore;
  readonly #cloudFiles: CloudFiles;
  readonly #cache = new Map<string, CachedSnapshot>();

  constructor(blobs: BlobStore, cloudFiles: CloudFiles) {
    this.#blobs = blobs;
    this.#cloudFiles = cloudFiles;
  }

  /** Follows links, and never fails: what can't be read has no hash. */
  async snapshotFile(path: string, isKept = true): Promise<FileSnapshot> {
    const unsure: string[] = [];
    const snapshot = await this.#snapshot(path, isKept, unsure);
    const [here] = await this.#findHere(unsure);
    return here === undefined ? snapshot : this.#snapshot(here, isKept);
  }

  /** With `unsure`, what may lie with a cloud drive isn't read, but named there. */
  async #snapshot(path: string, isKept: boolean, unsure?: string[]): Promise<FileSnapshot> {
    try {
      const now = Date.now();
      const status = statSync(path);
      const hash = isKept ? await this.#store(path, status, now, unsure) : null;
      return hash === null
        ? { exists: true, hash, stamp: `${status.size}/${status.mtimeMs}` }
        : { exists: true, hash, mode: status.mode & 0o777 };
    } catch {
      this.#cache.delete(path);
      return { exists: isTaken(path), hash: null };
    }
  }

  /** Ends early when the snapshot is no longer wanted. */
  async walkDirectory(path: string, isWanted = () => true): Promise<FolderSnapshot> {
    const snapshot = new FolderSnapshot();
    const { files, reached } = snapshot;
    const unsure: string[] = [];
    const visit = async (folder: string, depth: number): Promise<void> => {
      const entries =
        depth > maximumDepth ? undefined : await listFolder(folder).catch(() => undefined);
      reached.set(folder, entries !== undefined);
      for (const entry of entries ?? []) {
        await nextStep();
        if (files.size >= maximumListed || !isWanted()) {
          reached.set(folder, false);
          return;
        }
        const path = join(folder, entry.name);
        if (isIgnored(entry.name)) reached.set(path, false);
        else if (entry.isDirectory()) await visit(path, depth + 1);
        else if (entry.isFile()) {
          files.set(path, await this.#snapshot(path, files.size < maximumKept, unsure));
        }
        // Links are followed only where an agent names them.
        else reached.set(path, false);
      }
    };
    await visit(path, 0);
    for (const here of isWanted() ? await this.#findHere(unsure) : []) {
      await nextStep();
      files.set(here, await this.#snapshot(here, true));
    }
    return snapshot;
  }

  forget(path: string): void {
    this.#cache.delete(path);
  }

  async #findHere(unsure: readonly string[]): Promise<string[]> {
    if (unsure.length === 0) return [];
    const elsewhere = await this.#cloudFiles.findElsewhere(unsure);
    return unsure.filter((path) => !elsewhere.has(path));
  }

  async #store(
    path: string,
    status: Stats,
    now: number,
    unsure?: string[],
  ): Promise<string | null> {
    const { dev, ino, size, mtimeMs, ctimeMs, mode } = status;
    if (!status.isFile() || size > maximumFileBytes) return null;
    const stamp = [dev, ino, size, mtimeMs, ctimeMs, mode].join();
    const cached = this.#cache.get(path);
    if (cached?.stamp === stamp && this.#blobs.has(cached.hash, size)) return cached.hash;
    if (unsure && this.#cloudFiles.mayBeElsewhere(status)) {
      unsure.push(path);
      return null;
    }

    const bytes = size > quickBytes ? await readFile(path) : readFileSync(path);
    if (bytes.length > maximumFileBytes) return null;
    const hash = await this.#blobs.writeBlob(bytes);
    // Whatever changes the file after `now` must change its stamp too.
    if (now - ctimeMs > clockTickMs) this.#remember(path, { stamp, hash });
    else this.#cache.delete(path);
    return hash;
  }

  #remember(path: string, snapshot: CachedSnapshot): void {
    this.#cache.set(path, snapshot);
    const [oldest] = this.#cache.keys();
    if (this.#cache.size > maximumCached && oldest !== undefined) this.#cache.delete(oldest);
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
