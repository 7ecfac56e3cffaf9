import { createHash, randomUUID } from "node:crypto";
import { closeSync, lstatSync, rmSync } from "node:fs";
import { join } from "node:path";
import { BridgeError, type MountGrant } from "../../context.ts";
import { stampOf } from "../../worker/entry-status.ts";
import { backUpDatabase, createFile, writeAll } from "../../worker/file-reads.ts";
import { inParent } from "../../worker/mount-folders.ts";
import type { FolderEntry } from "./entries.ts";
import { readInPieces } from "./file-content.ts";
import type { FilledSnapshot } from "./unread.ts";

export interface Part {
  sha256: string;
  size: number;
  offset: number;
}

const wholeOf = ({ sha256 = "", size }: FolderEntry): Part => ({ sha256, size, offset: 0 });

type SeenContent = Pick<FilledSnapshot, "known" | "copies"> & Partial<FilledSnapshot>;

/** What the folder held when it was looked through. Whatever has changed since fails: a new look is needed then. */
export class LocalContent {
  readonly #mount: MountGrant;
  readonly #staging: string;
  readonly #snapshot: SeenContent;

  constructor(mount: MountGrant, staging: string, snapshot: SeenContent) {
    this.#mount = mount;
    this.#staging = staging;
    this.#snapshot = snapshot;
  }

  /** Whether it was seen in the folder, and isn't only taken to be there. */
  isHere({ relPath }: FolderEntry): boolean {
    return this.#snapshot.assumed?.has(relPath) !== true;
  }

  /** Gives the bytes of a file, or of a part of it. */
  read(entry: FolderEntry, take: (bytes: Buffer) => void, part = wholeOf(entry)): void {
    const { copies, known } = this.#snapshot;
    const copy = copies.get(entry.sha256 ?? "") ?? this.#copyAgain(entry);
    const stamp = known.get(entry.relPath)?.stamp;
    const hash = createHash("sha256");
    const readFrom = (name: string) => {
      const status = lstatSync(name);
      const isProven =
        copies.has(entry.sha256 ?? "") || (stamp !== undefined && stamp === stampOf(status));
      readInPieces(
        name,
        status,
        (bytes) => {
          if (!isProven) hash.update(bytes);
          take(bytes);
        },
        { offset: part.offset, length: part.size },
      );
      if (!isProven && hash.digest("hex") !== part.sha256) throw new BridgeError("conflict");
    };
    try {
      if (copy !== undefined) readFrom(copy);
      else inParent(this.#mount, entry.relPath, readFrom, { secrets: true });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOSPC") throw error;
      known.delete(entry.relPath);
      throw new BridgeError("workspace_changed_during_sync", { cause: error });
    }
  }

  /** A database that is in use, and hasn't changed since an earlier look. */
  #copyAgain({ relPath }: FolderEntry): string | undefined {
    const { inUse, known } = this.#snapshot;
    // Their stamps name the logs beside them too.
    if (!inUse?.has(relPath) || !known.get(relPath)?.hasLog) return undefined;
    const copy = join(this.#staging, `${randomUUID()}.database`);
    inParent(this.#mount, relPath, (name) => backUpDatabase(name, copy), { secrets: true });
    return copy;
  }

  readWhole(entry: FolderEntry): Buffer {
    const pieces: Buffer[] = [];
    this.read(entry, (bytes) => pieces.push(Buffer.from(bytes)));
    return Buffer.concat(pieces);
  }

  /** Copies a file, or a part of it, to a private place. Whoever asked removes it. */
  stage(entry: FolderEntry, part?: Part): string {
    const path = join(this.#staging, `${randomUUID()}.blob`);
    const file = createFile(path);
    try {
      this.read(entry, (bytes) => writeAll(file, bytes), part);
    } catch (error) {
      rmSync(path, { force: true });
      throw error;
    } finally {
      closeSync(file);
    }
    return path;
  }
}
