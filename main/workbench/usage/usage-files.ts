import { lstatSync, mkdirSync, readdirSync, realpathSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { UsageCoverage } from "@zundra/protocol/records/usage";
import { isRecord } from "@zundra/protocol/values";
import { keepAside, readOrBeginAnew } from "@zundra/system/damaged-file";
import { readJsonState } from "@zundra/system/json-state";
import { replaceFileInSteps } from "@zundra/system/replace-file";
import { doInSteps } from "@zundra/system/steps";
import { entryLines, parseEntryLines } from "./entry-lines.ts";
import type { UsageCheckpoint } from "./usage-checkpoint.ts";
import { isStoredEvent, type UsageEvent } from "./usage-event.ts";

const unavailable = "Usage storage is unavailable. Existing files were preserved.";

const stateName = "state";

/** Events by id. */
export type UsageMonth = Map<string, UsageEvent>;

export interface UsageState {
  coverage: UsageCoverage[];
  /** By the digest of what they belong to. */
  checkpoints: Map<string, UsageCheckpoint>;
}

/**
 * The folder `usage`: one file for each month, named after it, and `state.json`. A file that isn't one of
 * ours is kept aside. Months are read and written in steps, since one can hold a
 * hundred thousand events.
 */
export class UsageFiles {
  readonly #root: string;
  readonly #folder: string;
  /** What our files looked like when they were last read or written: unchanged, they need no second look. */
  readonly #known = new Map<string, string>();
  readonly #onProblem: (error: unknown) => void;

  constructor(root: string, onProblem: (error: unknown) => void) {
    this.#onProblem = onProblem;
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
      throw new Error(unavailable);
    }
    if (!folder) mkdirSync(this.#folder, { mode: 0o700 });
  }

  monthNames(): string[] {
    this.ensureFolder();
    const names = readdirSync(this.#folder).filter((name) => /^\d{4}-\d{2}\.json$/.test(name));
    return names.map((name) => name.slice(0, -5)).toSorted();
  }

  hasMonth(name: string): boolean {
    return this.#identity(name) !== undefined;
  }

  hasState(): boolean {
    return this.hasMonth(stateName);
  }

  async readMonth(name: string): Promise<UsageMonth> {
    const month: UsageMonth = new Map();
    const identity = this.#identity(name);
    const isRead = await this.readEvents(name, (event) => month.set(event.id, event));
    if (!isRead) return new Map();
    if (identity) this.#known.set(name, identity);
    return month;
  }

  /** Gives a month's events one by one, for who needs no more of them. Tells whether the whole month is good. */
  async readEvents(name: string, take: (event: UsageEvent) => void): Promise<boolean> {
    if (!this.hasMonth(name)) return true;
    const takePart = (part: unknown) => eventsIn(part).forEach(take);
    try {
      this.#refuseLink(name);
      const text = await readFile(this.#path(name));
      await doInSteps(parseEntryLines(text, "events", takePart));
      return true;
    } catch (error) {
      this.#onProblem(keepAside(this.#path(name), error));
      return false;
    }
  }

  async writeMonth(name: string, month: UsageMonth): Promise<void> {
    if (this.#isForeign(name)) await this.readMonth(name);
    await this.#write(name, entryLines({ format: 1 }, "events", month));
  }

  readState(): UsageState {
    const path = this.#path(stateName);
    return readOrBeginAnew(path, this.#onProblem, () => {
      const identity = this.#identity(stateName);
      if (identity) this.#refuseLink(stateName);
      const state = readJsonState<UsageState>(path, {
        empty: () => ({ coverage: [], checkpoints: new Map() }),
        accept: stateIn,
      });
      if (identity) this.#known.set(stateName, identity);
      return state;
    });
  }

  async writeState({ coverage, checkpoints }: UsageState): Promise<void> {
    if (this.#isForeign(stateName)) this.readState();
    await this.#write(stateName, entryLines({ format: 1, coverage }, "checkpoints", checkpoints));
  }

  /** What somebody else has written is read before it is replaced, and kept where it can't be. */
  #isForeign(name: string): boolean {
    const identity = this.#identity(name);
    return identity !== undefined && identity !== this.#known.get(name);
  }

  async #write(name: string, parts: Iterable<string>): Promise<void> {
    const beforeReplace = () => {
      if (this.#isForeign(name)) throw new Error(unavailable);
    };
    await replaceFileInSteps(this.#path(name), parts, { beforeReplace });
    this.#known.set(name, this.#identity(name) ?? "");
  }

  #refuseLink(name: string): void {
    if (!lstatSync(this.#path(name)).isFile()) throw new Error("It is a link.");
  }

  #identity(name: string): string | undefined {
    const status = lstatSync(this.#path(name), { throwIfNoEntry: false });
    return status && [status.dev, status.ino, status.size, status.mtimeMs].join(":");
  }

  #path(name: string): string {
    return join(this.#folder, `${name}.json`);
  }
}

function eventsIn(document: unknown): UsageEvent[] {
  const events = isRecord(document) && document.format === 1 ? document.events : undefined;
  if (!isRecord(events)) throw new Error("Not a month of events.");
  return Object.entries(events).map(([id, event]) => {
    if (isStoredEvent(event) && event.id === id) return event;
    throw new Error("Not an event of ours.");
  });
}

function stateIn(document: unknown): UsageState {
  const { format, coverage, checkpoints } = isRecord(document) ? document : {};
  if (format !== 1 || !Array.isArray(coverage) || !isRecord(checkpoints)) {
    throw new Error("Not the state of a usage history.");
  }
  const entries = Object.entries(checkpoints) as [string, UsageCheckpoint][];
  return { coverage: coverage as UsageCoverage[], checkpoints: new Map(entries) };
}
