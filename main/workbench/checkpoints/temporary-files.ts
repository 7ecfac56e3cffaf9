import { randomUUID } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { replaceFile } from "@zundra/system/replace-file";

interface Note {
  name: string;
  folders: string[];
}

/**
 * Temporary files in the user's own folders. A note tells where they may lie, so that none stays there when
 * the program is killed.
 */
export class TemporaryFiles {
  readonly #notes: string;

  constructor(root: string) {
    this.#notes = join(root, "checkpoints", "restoring");
    mkdirSync(this.#notes, { recursive: true, mode: 0o700 });
    for (const name of readdirSync(this.#notes)) this.#clear(join(this.#notes, name));
  }

  /** Gives `work` a name that it can use in each of the folders, for one file at a time. */
  async use<Result>(
    folders: readonly string[],
    work: (name: string) => Promise<Result>,
  ): Promise<Result> {
    const id = randomUUID();
    // Short, whatever the file that it becomes is called, and passed over by all who look for files.
    const note: Note = { name: `.zundra-restore-${id}.tmp`, folders: [...new Set(folders)] };
    const path = join(this.#notes, `${id}.json`);
    replaceFile(path, JSON.stringify(note));
    try {
      return await work(note.name);
    } finally {
      rmSync(path, { force: true });
    }
  }

  #clear(path: string): void {
    try {
      const { name, folders } = JSON.parse(readFileSync(path, "utf8")) as Note;
      for (const folder of folders) rmSync(join(folder, name), { force: true });
    } catch {
      // The note itself was never finished, or a disk is missing today.
    }
    rmSync(path, { force: true });
  }
}
