import {
  closeSync,
  constants,
  fsyncSync,
  lstatSync,
  openSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { t } from "@zundra/localization/strings";
import { isRecord } from "@zundra/protocol/values";
import { replaceFile } from "@zundra/system/replace-file";
import { sha256 } from "../checkpoints/blob-store.ts";

const appendingWithoutFollowing =
  constants.O_APPEND | constants.O_CREAT | constants.O_WRONLY | (constants.O_NOFOLLOW ?? 0);

export interface SavedIndex {
  /** Version 1 held the turns of every chat as well. */
  version: 1 | 2;
  rows: unknown[];
}

/**
 * The list of all chats, so that a start need not read each of them. With thousands of chats it takes
 * longer to write than one chat; a chat that is saved before its row is noted in a small file beside the
 * index, and a start reads noted chats themselves.
 */
export class ChatIndex {
  readonly #path: string;
  readonly #notesPath: string;
  readonly #noted: Set<string>;

  constructor(root: string) {
    this.#path = join(root, "chats.json");
    this.#notesPath = join(root, "chats.newer.txt");
    this.#noted = new Set(readLines(this.#notesPath));
  }

  /** Whether the chat's own file may be newer than its row. */
  isNoted(id: string): boolean {
    return this.#noted.has(id);
  }

  read(): SavedIndex | undefined {
    // A link that leads nowhere is no empty index: its disk may only be missing today.
    if (!lstatSync(this.#path, { throwIfNoEntry: false })) return undefined;
    const index = readJson(this.#path);
    if (!isRecord(index) || !Array.isArray(index.chats)) throw unsupported();
    if (index.version !== 1 && index.version !== 2) throw unsupported();
    return { version: index.version, rows: index.chats };
  }

  /** Keeps the index as it is on disk, once, under another name. */
  keepCopy(kind: "v1.backup" | "damaged"): void {
    const bytes = readFileSync(this.#path);
    const digest = kind === "damaged" ? `.${sha256(bytes).slice(0, 8)}` : "";
    try {
      replaceFile(this.#path.replace(/json$/, `${kind}${digest}.json`), bytes, { onlyNew: true });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }

  /** To be called before chats are written without the index; tells whether it worked. */
  note(ids: Iterable<string>): boolean {
    const added = [...ids].filter((id) => !this.#noted.has(id));
    if (added.length === 0) return true;
    try {
      // Each on a line of its own, also after one that was cut.
      append(this.#notesPath, added.map((id) => `\n${id}`).join(""));
    } catch {
      return false;
    }
    for (const id of added) this.#noted.add(id);
    return true;
  }

  /** Takes each chat's row as JSON. */
  write(rows: readonly string[]): void {
    replaceFile(this.#path, `{"version":2,"chats":[${rows.join(",")}]}`);
  }

  /** To be called when every chat and the index are written. */
  clearNotes(): void {
    if (this.#noted.size === 0) return;
    this.#noted.clear();
    try {
      rmSync(this.#notesPath, { force: true });
    } catch {
      // A start then reads a few chats that it need not read.
    }
  }
}

function readJson(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch (error) {
    throw unsupported(error);
  }
}

function unsupported(cause?: unknown): Error {
  return new Error(t("error.historyFormat"), { cause });
}

function readLines(path: string): string[] {
  try {
    return readFileSync(path, "utf8").split("\n");
  } catch {
    // There is none, or it can't be read: then rows are shown as they were last written.
    return [];
  }
}

function append(path: string, text: string): void {
  const file = openSync(path, appendingWithoutFollowing, 0o600);
  try {
    writeFileSync(file, text);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
