import { existsSync, readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { keepAside, readOrBeginAnew } from "@zundra/system/damaged-file";
import { onceLetGo, statePatienceMs } from "@zundra/system/held-file";
import { readStateText } from "@zundra/system/json-state";
import {
  atomicJson,
  removeUnfinished,
  replaceFile,
  replaceFileInSteps,
} from "@zundra/system/replace-file";
import { NewerLines } from "./newer-lines.ts";

/** Below this size, reading newer lines costs a start nothing. */
const smallSize = 64 * 1024;
const rowsInPart = 100;

export interface SavedIndex {
  /** Version 1 held the turns of every chat as well. */
  version: 1 | 2;
  rows: unknown[];
  /** Chats that were changed since the list was written: they may be newer than their rows. */
  changed: Set<string>;
}

/** A list of the old form, as it was: it holds whole chats. */
const oldFormIn = (root: string) => join(root, "chats.v1.backup.json");

/**
 * The list of all chats, so that a start need not read each of them. Written anew only now and then: in
 * between, rows are added beside it.
 */
export class ChatIndex {
  readonly #path: string;
  readonly #oldForm: string;
  readonly #onProblem: (error: unknown) => void;
  #newer: NewerLines;
  /** The chats that the newer lines name. */
  readonly #named = new Set<string>();
  #size = 0;
  #isWrong = false;

  constructor(root: string, onProblem: (error: unknown) => void) {
    this.#path = join(root, "chats.json");
    this.#oldForm = oldFormIn(root);
    this.#onProblem = onProblem;
    this.#newer = new NewerLines(this.#path);
  }

  /** Whether it is time to write the whole list. */
  get isBehind(): boolean {
    return this.#isWrong || this.#newer.size > smallSize + this.#size / 4;
  }

  /** Whether the list is on disk as it is, without newer lines. */
  get isWhole(): boolean {
    return !this.#isWrong && this.#newer.size === 0;
  }

  /** What can't be read is kept aside: the chats themselves may be whole. */
  read(): SavedIndex {
    removeUnfinished(this.#path, 0);
    const newer = this.#readNewer();
    const saved = readOrBeginAnew(this.#path, this.#onProblem, () => this.#readFile());
    if (saved.version === 1) return saved;
    // Without the newer lines, any row may be an old one.
    const rows = new Map((newer ? saved.rows : []).map((row) => [idOf(row), row]));
    for (const row of newer ?? []) {
      const id = idOf(row);
      if (!isRecord(row) || typeof id !== "string") continue;
      this.#named.add(id);
      if (row.deleted === true) {
        rows.delete(id);
        this.#isWrong = true;
      } else if ("title" in row) rows.set(id, row);
    }
    return { ...saved, rows: [...rows.values()], changed: new Set(this.#named) };
  }

  /** Keeps the list aside, which names chats that aren't there, until it is written anew. */
  setAside(): void {
    this.markWrong();
    if (!existsSync(this.#path)) return;
    this.#onProblem(keepAside(this.#path, new Error("It names chats that aren't there.")));
  }

  /** The list names other chats than there are, and is to be written anew. */
  markWrong(): void {
    this.#isWrong = true;
  }

  /** Keeps a list of the old form under another name, once, before it is written anew. Gives its path. */
  keepOldForm(): string {
    this.markWrong();
    try {
      replaceFile(this.#oldForm, readFileSync(this.#path), { onlyNew: true });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
    return this.#oldForm;
  }

  /** To be called before a chat is changed, so that a start looks at the chat itself. */
  expect(id: string, flush: boolean): void {
    if (this.#named.has(id)) return;
    this.#newer.add(JSON.stringify({ id }), flush);
    this.#named.add(id);
  }

  /** Takes the chat's row as JSON. It is safe from a power cut after `flush`. */
  add(row: string): void {
    this.#newer.add(row, false);
  }

  flush(): Promise<void> {
    return this.#newer.flush();
  }

  remove(id: string): void {
    this.#isWrong = true;
    this.#newer.add(JSON.stringify({ id, deleted: true }), true);
  }

  /** For the first index of this form, which takes the place of an old one. */
  writeAtOnce(rows: readonly string[]): void {
    replaceFile(this.#path, [...indexText(rows)].join(""));
    this.#isWrong = false;
  }

  /** Takes the rows of all chats as JSON, and which chats have changes that aren't in their files yet. */
  async write(rows: readonly string[], changed: Iterable<string>): Promise<void> {
    const removeOlder = this.#newer.renew();
    this.#named.clear();
    for (const id of changed) this.#newer.add(JSON.stringify({ id }), false);
    const wasWrong = this.#isWrong;
    this.#isWrong = false;
    try {
      this.#size = await replaceFileInSteps(this.#path, indexText(rows));
    } catch (error) {
      this.#isWrong = wasWrong;
      throw error;
    }
    removeOlder();
  }

  /** Nothing when some of them are lost. */
  #readNewer(): Iterable<unknown> | undefined {
    try {
      return onceLetGo(statePatienceMs, () => this.#newer.read());
    } catch (error) {
      for (const path of this.#newer.paths) this.#onProblem(keepAside(path, error));
      this.#newer = new NewerLines(this.#path);
      return undefined;
    }
  }

  #readFile(): SavedIndex {
    const changed = new Set<string>();
    const text = readStateText(this.#path);
    if (text === undefined) return { version: 2, rows: [], changed };
    this.#size = text.length;
    const index: unknown = JSON.parse(text);
    const { version, chats: rows } = isRecord(index) ? index : {};
    if ((version === 1 || version === 2) && Array.isArray(rows)) return { version, rows, changed };
    throw new Error("Unknown format.");
  }
}

/** Takes deleted chats out of the list that was kept in its old form. */
export async function removeFromOldForm(
  root: string,
  deleted: readonly { id: string }[],
): Promise<void> {
  const path = oldFormIn(root);
  if (!existsSync(path)) return;
  const index = JSON.parse(await readFile(path, "utf8")) as { chats: unknown[] };
  const gone = new Set<unknown>(deleted.map(({ id }) => id));
  const chats = index.chats.filter((row) => !gone.has(idOf(row)));
  if (chats.length < index.chats.length) atomicJson(path, { ...index, chats });
}

function* indexText(rows: readonly string[]): Generator<string, void, void> {
  yield '{"version":2,"chats":[';
  for (let start = 0; start < rows.length; start += rowsInPart) {
    yield (start > 0 ? "," : "") + rows.slice(start, start + rowsInPart).join(",");
  }
  yield "]}";
}

function idOf(row: unknown): unknown {
  return isRecord(row) ? row.id : undefined;
}
