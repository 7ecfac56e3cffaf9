import {
  closeSync,
  copyFileSync,
  existsSync,
  fchmodSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import type { ExchangedFile, StoredFile } from "@zundra/protocol/records/back-record";
import { moveOver, replaceFile } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import { mapInSteps } from "@zundra/system/steps";
import { isInside } from "../../files/inside.ts";
import type { BlobStore } from "./blob-store.ts";
import { freePlaceBeside } from "./free-place.ts";

/** A file that is to become another one, or to come or go. */
export interface FileChange extends ExchangedFile {
  /** Where it is written: for a link that stays, where that leads. */
  place: string;
}

/** What is exchanged together. */
export interface Exchange {
  /** Names it among all. */
  id: string;
  chatId: string;
  /** The chat's. Empty folders below it go with their last file. */
  folder: string;
}

/** Ends the name of a note whose exchange is done, but for clearing up. */
const doneEnd = ".done";

/** An exchange under way, as it stands on disk. */
interface Note extends Exchange {
  files: NotedFile[];
}

interface NotedFile extends Pick<FileChange, "place" | "before" | "after"> {
  /** The first folder that has to be made for the file. */
  newFolder?: string;
}

/**
 * Changes many files and whatever else belongs to it: all, or nothing. The earlier files stand beside the new ones
 * until all is done, so that the way back needs no room on the disk. After a kill the next start goes it.
 */
export class FileExchanges {
  readonly #notes: string;
  readonly #blobs: BlobStore;
  readonly #onProblem: (error: unknown) => void;

  constructor(root: string, blobs: BlobStore, onProblem: (error: unknown) => void) {
    this.#notes = join(root, "checkpoints", "restoring");
    this.#blobs = blobs;
    this.#onProblem = onProblem;
    mkdirSync(this.#notes, { recursive: true, mode: 0o700 });
  }

  /**
   * `commit` saves what belongs to the files, and gets those that were changed: not the ones that somebody has saved
   * in this very moment. When it fails, nothing has happened.
   */
  async run<Result>(
    exchange: Exchange,
    changes: readonly FileChange[],
    commit: (changed: readonly FileChange[]) => Result | Promise<Result>,
  ): Promise<Result> {
    if (changes.length === 0) return commit([]);
    const files = changes.map(({ place, before, after }): NotedFile => {
      const newFolder = after ? firstMissingFolder(dirname(place)) : undefined;
      return { place, before, after, ...(newFolder !== undefined && { newFolder }) };
    });
    const note: Note = { ...exchange, files };
    const path = join(this.#notes, `${exchange.id}.json`);
    replaceFile(path, JSON.stringify(note));
    let result: Result;
    try {
      await mapInSteps(files.entries(), ([index, file]) => this.#prepare(note, file, index));
      const areChanged = await mapInSteps(changes.entries(), ([index, change]) =>
        exchangeFile(change, besideOf(note, change, index)),
      );
      result = await commit(changes.filter((_change, index) => areChanged[index]));
    } catch (error) {
      this.#end(path, () => takeBack(note));
      throw error;
    }
    this.#end(this.#markDone(path), () => finish(note));
    return result;
  }

  /** From now on nothing else has to tell that it was done. */
  #markDone(path: string): string {
    try {
      moveOver(path, path + doneEnd);
      return path + doneEnd;
    } catch {
      return path;
    }
  }

  /** What fails here is left to the next start. */
  #end(path: string, work: () => void): void {
    try {
      work();
      rmSync(path, { force: true });
    } catch (error) {
      this.#onProblem(error);
    }
  }

  /**
   * Takes back what a killed program has begun, or clears up after what it has finished. What lies on a disk that
   * isn't there today waits.
   */
  recover(isCommitted: (exchange: Exchange) => boolean): void {
    for (const name of readdirSync(this.#notes)) {
      const path = join(this.#notes, name);
      const note = readNote(path);
      const isDone = note && (name.endsWith(doneEnd) || isCommitted(note));
      if (note && !isDone && !existsSync(note.folder)) continue;
      this.#end(path, () => {
        if (note) (isDone ? finish : takeBack)(note);
      });
    }
  }

  /** Writes the new file beside the place that it is for. */
  #prepare(note: Note, file: NotedFile, index: number): void {
    if (!file.after) return;
    const bytes = this.#blobs.readBlob(file.after.hash);
    if (!bytes) throw new Error(`The stored content for ${file.place} is missing.`);
    mkdirSync(dirname(file.place), { recursive: true });
    writeSafely(besideOf(note, file, index).new, bytes, file.after.mode ?? 0o644);
  }
}

/** Nothing when the note itself was never finished. */
function readNote(path: string): Note | undefined {
  try {
    return JSON.parse(readFileSync(path, "utf8")) as Note;
  } catch {
    return undefined;
  }
}

interface Beside {
  new: string;
  old: string;
}

/** Short, whatever the file is called, and passed over by all who look for files. */
function besideOf({ id }: Note, { place }: Pick<NotedFile, "place">, index: number): Beside {
  const start = join(dirname(place), `.zundra-restore-${id}-${index}`);
  return { new: `${start}.new`, old: `${start}.old` };
}

function writeSafely(path: string, bytes: Uint8Array, mode: number): void {
  const file = openSync(path, "wx", mode & 0o700);
  try {
    writeFileSync(file, bytes);
    fchmodSync(file, mode);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** False when somebody has changed the file since it was looked at. */
function exchangeFile({ place, before, after }: FileChange, beside: Beside): boolean {
  if (hashOf(place) !== (before?.hash ?? null)) return false;
  if (before) keep(place, beside.old);
  if (after) moveOver(beside.new, place);
  else rmSync(place, { force: true });
  return true;
}

function keep(path: string, copy: string): void {
  try {
    linkSync(path, copy);
  } catch {
    // Not every file system has links.
    copyFileSync(path, copy);
  }
}

function takeBack(note: Note): void {
  for (const [index, file] of [...note.files.entries()].toReversed()) {
    const beside = besideOf(note, file, index);
    takeFileBack(file, beside);
    for (const path of [beside.new, beside.old]) rmSync(path, { force: true });
    const { newFolder } = file;
    if (newFolder !== undefined) removeEmptyFolders(dirname(file.place), dirname(newFolder));
  }
}

/** Only where the file still is as the exchange left it; otherwise both versions stay. */
function takeFileBack({ place, before, after }: NotedFile, beside: Beside): void {
  const now = hashOf(place);
  if (!before) {
    const isOurs = after && now === after.hash && !existsSync(beside.new);
    if (isOurs) rmSync(place, { force: true });
  } else if (existsSync(beside.old) && now !== before.hash) {
    const isAsLeft = now === (after?.hash ?? null);
    moveOver(beside.old, isAsLeft ? place : freePlaceBeside(place));
  }
}

function finish(note: Note): void {
  for (const [index, file] of note.files.entries()) {
    const beside = besideOf(note, file, index);
    for (const path of [beside.new, beside.old]) rmSync(path, { force: true });
    if (!file.after) removeEmptyFolders(dirname(file.place), note.folder);
  }
}

/** Those from `folder` up to the one below `end`, as far as they hold nothing more. */
export function removeEmptyFolders(folder: string, end: string): void {
  try {
    for (let place = folder; isInside(end, place); place = dirname(place)) rmdirSync(place);
  } catch {
    // The folder is in use.
  }
}

function firstMissingFolder(folder: string): string | undefined {
  if (existsSync(folder)) return undefined;
  return firstMissingFolder(dirname(folder)) ?? folder;
}

/** Null when there is no file. */
function hashOf(path: string): string | null {
  try {
    return sha256(readFileSync(path));
  } catch (error) {
    if (["ENOENT", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code ?? "")) return null;
    throw error;
  }
}

export const storedFile = (hash: string | null, mode?: number): StoredFile | null =>
  hash === null ? null : { hash, ...(mode !== undefined && { mode }) };
