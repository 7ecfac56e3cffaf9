import { existsSync, lstatSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { t } from "@zundra/localization/strings";
import { isRecord } from "@zundra/protocol/values";
import { removeUnfinished, replaceFile, replaceFileInSteps } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import { NewerLines } from "./newer-lines.ts";

/** Below this size, reading newer lines costs a start nothing. */
const smallSize = 64 * 1024;
const rowsInPart = 100;

export interface SavedIndex {
  /** Version 1 held the turns of every chat as well. */
  version: 1 | 2;
  rows: unknown[];
  /** The list can't be read, but the chats themselves may be whole. */
  isDamaged: boolean;
  /** Chats that were changed since the list was written: they may be newer than their rows. */
  changed: Set<string>;
}

/**
 * The list of all chats, so that a start need not read each of them. Written anew only now and then: in
 * between, rows are added beside it.
 */
export class ChatIndex {
  readonly #path: string;
  readonly #newer: NewerLines;
  /** The chats that the newer lines name. */
  readonly #named = new Set<string>();
  #size = 0;
  #isWrong = false;

  constructor(root: string) {
    this.#path = join(root, "chats.json");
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

  read(): SavedIndex {
    removeUnfinished(this.#path, 0);
    const saved = this.#readFile();
    if (saved.version === 1) return saved;
    const rows = new Map(saved.rows.map((row) => [idOf(row), row]));
    for (const row of this.#readNewer()) {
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

  /** The list names other chats than there are, and is to be written anew. */
  markWrong(): void {
    this.#isWrong = true;
  }

  /** Keeps the list as it is on disk, once, under another name, until it is written anew. */
  keepCopy(kind: "v1.backup" | "damaged"): void {
    this.markWrong();
    if (!existsSync(this.#path)) return;
    const bytes = readFileSync(this.#path);
    const digest = kind === "damaged" ? `.${sha256(bytes).slice(0, 8)}` : "";
    try {
      replaceFile(this.#path.replace(/json$/, `${kind}${digest}.json`), bytes, { onlyNew: true });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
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

  #readNewer(): Iterable<unknown> {
    try {
      return this.#newer.read();
    } catch (error) {
      throw unsupported(error);
    }
  }

  #readFile(): SavedIndex {
    const nothing = { version: 2, rows: [], isDamaged: false, changed: new Set<string>() } as const;
    // A link that leads nowhere is no empty index: its disk may only be missing today.
    if (!lstatSync(this.#path, { throwIfNoEntry: false })) return { ...nothing, rows: [] };
    const text = readText(this.#path);
    this.#size = text.length;
    const index = parse(text);
    const { version, chats: rows } = isRecord(index) ? index : {};
    if ((version === 1 || version === 2) && Array.isArray(rows)) {
      return { ...nothing, version, rows };
    }
    // What a newer program wrote is its own matter, and an old list holds the chats themselves.
    const isNewer = typeof version === "number" && version > 2;
    if (isNewer || /"turns"\s*:\s*\[/.test(text)) throw unsupported();
    return { ...nothing, rows: [], isDamaged: true };
  }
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

function readText(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch (error) {
    throw unsupported(error);
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function unsupported(cause?: unknown): Error {
  return new Error(t("error.historyFormat"), { cause });
}
