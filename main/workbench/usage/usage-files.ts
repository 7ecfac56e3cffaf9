import { lstatSync, mkdirSync, readdirSync, realpathSync, renameSync, rmSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { UsageCoverage } from "@zundra/protocol/records/usage";
import { isRecord } from "@zundra/protocol/values";
import { readCheckedFile, UnsafeFileError } from "@zundra/system/read-file";
import type { UsageCheckpoint } from "./usage-checkpoint.ts";
import { isStoredEvent, type UsageEvent } from "./usage-event.ts";

const messages = {
  unavailable: "Usage storage is unavailable. Existing files were preserved.",
  link: "Usage history contains an unexpected link. Its files were preserved.",
  version: "This usage history version is not supported. Its files were preserved.",
};

/** How many entries are made into text at a time, which takes about a millisecond. */
const portion = 500;

/** Events by id. */
export type UsageMonth = Map<string, UsageEvent>;

export interface UsageState {
  coverage: UsageCoverage[];
  /** By the digest of what they belong to. */
  checkpoints: Map<string, UsageCheckpoint>;
}

/**
 * The folder `usage`: one file for each month, named after it, and `state.json`. A file that isn't one of
 * ours is neither read nor written over.
 */
export class UsageFiles {
  readonly #root: string;
  readonly #folder: string;
  /** What our files looked like when they were last read or written: unchanged, they need no second look. */
  readonly #known = new Map<string, string>();

  constructor(root: string) {
    mkdirSync(root, { recursive: true, mode: 0o700 });
    this.#root = realpathSync(root);
    this.#folder = join(this.#root, "usage");
    this.ensureFolder();
  }

  /** Makes the folder again where it vanished. */
  ensureFolder(): void {
    mkdirSync(this.#root, { recursive: true, mode: 0o700 });
    const folder = lstatSync(this.#folder, { throwIfNoEntry: false });
    if (realpathSync(this.#root) !== this.#root || (folder && !folder.isDirectory())) {
      throw new Error(messages.unavailable);
    }
    if (!folder) mkdirSync(this.#folder, { mode: 0o700 });
  }

  monthNames(): string[] {
    this.ensureFolder();
    const names = readdirSync(this.#folder).filter((name) => /^\d{4}-\d{2}\.json$/.test(name));
    return names.map((name) => name.slice(0, -5)).toSorted();
  }

  /** Whether there is a file for a month, or for the "state". */
  has(name: string): boolean {
    return this.#identity(name) !== undefined;
  }

  readMonth(name: string): UsageMonth {
    if (!this.has(name)) return new Map();
    return this.#read(name, ({ events }) => {
      if (!isRecord(events)) return undefined;
      const entries = Object.entries(events);
      const areOurs = entries.every(([id, event]) => isStoredEvent(event) && event.id === id);
      return areOurs ? new Map(entries as [string, UsageEvent][]) : undefined;
    });
  }

  readState(): UsageState {
    if (!this.has("state")) return { coverage: [], checkpoints: new Map() };
    return this.#read("state", ({ coverage, checkpoints }) => {
      if (!Array.isArray(coverage) || !isRecord(checkpoints)) return undefined;
      const entries = Object.entries(checkpoints) as [string, UsageCheckpoint][];
      return { coverage: coverage as UsageCoverage[], checkpoints: new Map(entries) };
    });
  }

  writeMonth(name: string, month: UsageMonth): Promise<void> {
    return this.#write(name, '{"format":1,"events":', month, () => this.readMonth(name));
  }

  writeState({ coverage, checkpoints }: UsageState): Promise<void> {
    const start = `{"format":1,"coverage":${JSON.stringify(coverage)},"checkpoints":`;
    return this.#write("state", start, checkpoints, () => this.readState());
  }

  /** `accept` gives nothing for a document that isn't ours. */
  #read<Content>(
    name: string,
    accept: (document: Record<string, unknown>) => Content | undefined,
  ): Content {
    const identity = this.#identity(name);
    const document = parse(this.#path(name));
    const content = isRecord(document) && document.format === 1 ? accept(document) : undefined;
    if (content === undefined) throw new Error(messages.version);
    if (identity) this.#known.set(name, identity);
    return content;
  }

  /**
   * Everything else goes on meanwhile: a month can hold a hundred thousand events. `check` reads the file that
   * is to be replaced, where somebody else has written it, and fails when it isn't one of ours.
   */
  async #write(
    name: string,
    start: string,
    entries: ReadonlyMap<string, unknown>,
    check: () => unknown,
  ): Promise<void> {
    const path = this.#path(name);
    const temporary = `${path}.tmp`;
    rmSync(temporary, { force: true });
    try {
      const text = documentText(start, entries);
      await writeFile(temporary, text, { flag: "wx", mode: 0o600, flush: true });
      if (this.has(name) && this.#identity(name) !== this.#known.get(name)) check();
      renameSync(temporary, path);
    } finally {
      rmSync(temporary, { force: true });
    }
    this.#known.set(name, this.#identity(name) ?? "");
  }

  #identity(name: string): string | undefined {
    const status = lstatSync(this.#path(name), { throwIfNoEntry: false });
    return status && [status.dev, status.ino, status.size, status.mtimeMs].join(":");
  }

  #path(name: string): string {
    return join(this.#folder, `${name}.json`);
  }
}

/** The JSON text of a document that ends with `entries`, portion by portion. */
function* documentText(start: string, entries: ReadonlyMap<string, unknown>): Generator<string> {
  let text = `${start}{`;
  let count = 0;
  for (const [key, value] of entries) {
    if (count > 0) text += ",";
    text += `${JSON.stringify(key)}:${JSON.stringify(value)}`;
    count += 1;
    if (count % portion > 0) continue;
    yield text;
    text = "";
  }
  yield `${text}}}`;
}

function parse(path: string): unknown {
  try {
    return JSON.parse(readCheckedFile(path, { maximumBytes: Infinity }).bytes.toString());
  } catch (error) {
    const isLink = error instanceof UnsafeFileError && error.problem === "not a regular file";
    throw new Error(isLink ? messages.link : messages.version, { cause: error });
  }
}
