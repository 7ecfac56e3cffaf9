import { existsSync } from "node:fs";
import type { UsageCoverage } from "@zundra/protocol/records/usage";
import { isRecord } from "@zundra/protocol/values";
import { mapInSteps, nextStep } from "@zundra/system/steps";
import { isCount } from "../usage-counters.ts";
import { usageHash } from "../usage-event.ts";
import type { UsageStore } from "../usage-store.ts";
import {
  journalAgents,
  type JournalAgent,
  type JournalCursor,
  newCursor,
} from "./journal-cursor.ts";
import type { JournalHomes } from "./journal-homes.ts";
import type { JournalFile } from "./journal-orders.ts";
import { JournalReader } from "./journal-reader.ts";

const mebibyte = 1024 * 1024;
/** Of one journal in one pass. */
const mostOfOneFile = 32 * mebibyte;
/** What one answer of the thread is made from: a larger one would hold the program up when it arrives. */
const readAtOnce = 4 * mebibyte;

const agentNotes: Readonly<Record<JournalAgent, readonly string[]>> = {
  codex: ["codex-cumulative-deltas", "fork-and-subagent-inheritance-excluded"],
  claude: [
    "claude-input-cache-only",
    "claude-output-placeholders-excluded",
    "cloud-claude-not-included",
  ],
  antigravity: ["antigravity-step-usage"],
};

export interface NativeImportOptions {
  /** Nothing is read otherwise. */
  enabled: boolean;
  agents?: readonly string[] | null | undefined;
  maxFiles?: number;
  maxBytes?: number;
}

export interface NativeImport {
  rows: UsageCoverage[];
  /** A limit was reached: the next pass goes on from there. */
  isCut: boolean;
}

/**
 * Adds to the ledger what agent tools have written of their own sessions on this computer. Each pass is bounded and
 * goes on where the last one ended.
 */
export class NativeUsageImporter {
  readonly #store: UsageStore;
  readonly #homes: JournalHomes;

  constructor(store: UsageStore, homes: JournalHomes) {
    this.#store = store;
    this.#homes = homes;
  }

  import(options: NativeImportOptions, signal: AbortSignal): Promise<NativeImport> {
    return this.#store.batch(async () => {
      const reader = new JournalReader(signal);
      try {
        const result: NativeImport = { rows: [], isCut: false };
        for (const agent of journalAgents) {
          signal.throwIfAborted();
          const { row, isCut = false } = await this.#importOf(agent, options, reader, signal);
          const source = `${agent}-local-history`;
          this.#store.setCoverage({ source, agent, ...row });
          result.rows.push({ source, agent, ...row });
          result.isCut ||= isCut;
        }
        return result;
      } finally {
        await reader.close();
      }
    });
  }

  async #importOf(
    agent: JournalAgent,
    options: NativeImportOptions,
    reader: JournalReader,
    signal: AbortSignal,
  ): Promise<{ row: Omit<UsageCoverage, "source" | "agent">; isCut?: boolean }> {
    const { enabled, agents } = options;
    if (!enabled || (agents && !agents.includes(agent))) {
      return { row: { status: "disabled", notes: ["native-import-opt-in"] } };
    }
    const homes = this.#homes[agent].filter((home) => existsSync(home));
    if (homes.length === 0) {
      return { row: { status: "not-found", notes: ["native-history-not-found"] } };
    }
    const pass = new AgentPass(this.#store, reader, agent, homes, options);
    try {
      return await pass.run();
    } catch {
      signal.throwIfAborted();
      const notes = ["native-history-read-failed", "existing-native-data-preserved"];
      return { row: { status: "error", notes, ...pass.figures } };
    }
  }
}

class AgentPass {
  readonly #store: UsageStore;
  readonly #reader: JournalReader;
  readonly #agent: JournalAgent;
  readonly #homes: readonly string[];
  readonly #maxFiles: number;
  #bytesLeft: number;
  #records = 0;
  #recognized = 0;
  #skipped = 0;

  constructor(
    store: UsageStore,
    reader: JournalReader,
    agent: JournalAgent,
    homes: readonly string[],
    { maxFiles = 5000, maxBytes = 128 * mebibyte }: NativeImportOptions,
  ) {
    this.#store = store;
    this.#reader = reader;
    this.#agent = agent;
    this.#homes = homes;
    this.#maxFiles = Math.max(1, Math.min(maxFiles, 10_000));
    // A whole line must fit, or nothing goes on.
    this.#bytesLeft = Math.max(2 * mebibyte + 1, Math.min(maxBytes, 512 * mebibyte));
  }

  get figures() {
    return { records: this.#records, updatedAt: new Date().toISOString() };
  }

  async run() {
    const progressKey = `native-discovery:${this.#agent}`;
    const progress = this.#store.getCheckpoint(progressKey);
    if (progress !== undefined && !(isRecord(progress) && progress.format === 1)) {
      const notes = ["native-import-progress-version-unavailable"];
      return { row: { status: "unsupported" as const, notes } };
    }
    let skip = isRecord(progress) && isCount(progress.skip) ? progress.skip : 0;
    let list = await this.#list(skip);
    if (list.files.length === 0 && skip > 0) {
      skip = 0;
      list = await this.#list(0);
    }
    let handled = 0;
    let { isCut } = list;
    for (const file of list.files) {
      if (this.#bytesLeft <= 0) {
        isCut = true;
        break;
      }
      await nextStep();
      if (!(await this.#importFile(file))) {
        // The next pass goes on in this very journal.
        isCut = true;
        break;
      }
      handled += 1;
    }
    this.#store.setCheckpoint(progressKey, { format: 1, skip: isCut ? skip + handled : 0 });
    const notes = [
      "local-history-not-account-billing",
      "source-reported-models",
      ...agentNotes[this.#agent],
      ...(this.#skipped > 0 ? ["unrecognized-or-large-records-skipped"] : []),
      ...(isCut ? ["bounded-import-resume"] : []),
    ];
    const status = this.#recognized > 0 ? ("partial" as const) : ("not-found" as const);
    return { row: { status, notes, ...this.figures }, isCut };
  }

  #list(skip: number) {
    return this.#reader.list({
      agent: this.#agent,
      homes: this.#homes,
      skip,
      most: this.#maxFiles,
    });
  }

  /** Whether the next journal may follow: this one was read to its end, or can't be. */
  async #importFile({ path, size, identity }: JournalFile): Promise<boolean> {
    const key = `native-file:${this.#agent}:${usageHash(path)}`;
    const known = this.#store.getCheckpoint(key);
    if (known !== undefined && !isCursor(known)) {
      this.#skipped += 1;
      return true;
    }
    let cursor: JournalCursor =
      known?.identity === identity && known.offset <= size ? known : newCursor(identity);
    let allowance = Math.min(size - cursor.offset, mostOfOneFile, this.#bytesLeft);
    const isWhole = allowance === size - cursor.offset;
    this.#bytesLeft -= allowance;
    while (allowance > 0) {
      const { offset } = cursor;
      const part = await this.#reader.read({
        agent: this.#agent,
        path,
        cursor,
        allowance: Math.min(allowance, readAtOnce),
      });
      // One that is locked or gone keeps nobody from the others. It may be there in the next pass.
      if (!part) {
        this.#skipped += 1;
        return true;
      }
      await mapInSteps(part.uses, (use) => this.#store.record(use));
      this.#records += part.uses.length;
      this.#skipped += part.skipped;
      ({ cursor } = part);
      this.#store.setCheckpoint(key, cursor);
      // What is left is a line that isn't finished yet.
      if (cursor.offset === offset) break;
      allowance -= cursor.offset - offset;
    }
    if (cursor.recognized) this.#recognized += 1;
    else this.#skipped += 1;
    return isWhole;
  }
}

/** Only we write them, so the format tells enough. */
function isCursor(value: unknown): value is JournalCursor {
  return isRecord(value) && value.format === 1;
}
