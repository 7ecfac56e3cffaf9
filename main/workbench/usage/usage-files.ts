import { lstatSync, mkdirSync, readdirSync, realpathSync } from "node:fs";
import { join } from "node:path";
import type { UsageCoverage } from "@zundra/protocol/records/usage";
import { isRecord } from "@zundra/protocol/values";
import { readCheckedFile, UnsafeFileError } from "@zundra/system/read-file";
import { replaceFile } from "@zundra/system/replace-file";
import type { UsageCheckpoint } from "./usage-checkpoint.ts";
import { isStoredEvent, type UsageEvent } from "./usage-event.ts";

const messages = {
  unavailable: "Usage storage is unavailable. Existing files were preserved.",
  link: "Usage history contains an unexpected link. Its files were preserved.",
  version: "This usage history version is not supported. Its files were preserved.",
  linkAtTarget: "Usage data has an unexpected link. Existing files were preserved.",
};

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
    const names = readdirSync(this.#folder).filter((name) => /^\d{4}-\d{2}\.json$/.test(name));
    return names.map((name) => name.slice(0, -5)).toSorted();
  }

  hasMonth(name: string): boolean {
    return this.#identity(name) !== undefined;
  }

  hasState(): boolean {
    return this.#identity("state") !== undefined;
  }

  readMonth(name: string): UsageMonth {
    return this.#read(name, ({ events }) => {
      if (!isRecord(events)) return undefined;
      const entries = Object.entries(events);
      const areOurs = entries.every(([id, event]) => isStoredEvent(event) && event.id === id);
      return areOurs ? new Map(entries as [string, UsageEvent][]) : undefined;
    });
  }

  readState(): UsageState {
    return this.#read("state", ({ coverage, checkpoints }) => {
      if (!Array.isArray(coverage) || !isRecord(checkpoints)) return undefined;
      const entries = Object.entries(checkpoints) as [string, UsageCheckpoint][];
      return { coverage: coverage as UsageCoverage[], checkpoints: new Map(entries) };
    });
  }

  writeMonth(name: string, month: UsageMonth): void {
    if (this.#isChanged(name)) this.readMonth(name);
    this.#write(name, { events: Object.fromEntries(month) });
  }

  writeState({ coverage, checkpoints }: UsageState): void {
    if (this.#isChanged("state")) this.readState();
    this.#write("state", { coverage, checkpoints: Object.fromEntries(checkpoints) });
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

  #write(name: string, content: object): void {
    const path = this.#path(name);
    replaceFile(path, JSON.stringify({ format: 1, ...content }), {
      beforeReplace: () => {
        const target = lstatSync(path, { throwIfNoEntry: false });
        if (target?.isSymbolicLink()) throw new Error(messages.linkAtTarget);
      },
    });
    this.#known.set(name, this.#identity(name) ?? "");
  }

  /** Whether somebody else has written the file. */
  #isChanged(name: string): boolean {
    const identity = this.#identity(name);
    return identity !== undefined && identity !== this.#known.get(name);
  }

  #identity(name: string): string | undefined {
    const status = lstatSync(this.#path(name), { throwIfNoEntry: false });
    return status && [status.dev, status.ino, status.size, status.mtimeMs].join(":");
  }

  #path(name: string): string {
    return join(this.#folder, `${name}.json`);
  }
}

function parse(path: string): unknown {
  try {
    return JSON.parse(readCheckedFile(path, { maximumBytes: Infinity }).bytes.toString());
  } catch (error) {
    const isLink = error instanceof UnsafeFileError && error.problem === "not a regular file";
    throw new Error(isLink ? messages.link : messages.version, { cause: error });
  }
}
