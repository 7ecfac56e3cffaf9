import { isDeepStrictEqual } from "node:util";
import {
  type UsageCoverage,
  usageCoverageSchema,
  type UsageSummary,
  type UsageSummaryOptions,
} from "@zundra/protocol/records/usage";
import { isRecord } from "@zundra/protocol/values";
import { isCheckpoint, type UsageCheckpoint } from "./usage-checkpoint.ts";
import { eachCounter, isCount, tokens, type UsageCounters } from "./usage-counters.ts";
import {
  AGENTS,
  iso,
  safeLabel,
  type UsageEvent,
  usageEvent,
  usageEventId,
  usageHash,
  type UsageOrigin,
  type UsageRecordInput,
} from "./usage-event.ts";
import { UsageFiles, type UsageMonth, type UsageState } from "./usage-files.ts";
import { summarizeUsage } from "./usage-summary.ts";

interface Ledger {
  files: UsageFiles;
  state: UsageState;
  months: Map<string, UsageMonth>;
  /** By event id: the month that the event was first recorded in. */
  locations: Map<string, string>;
}

/**
 * The private record of what agents used on this computer. All of it is held in memory, and the files follow
 * every change. Where one of them can't be read, all operations fail, and nothing is written.
 */
export class UsageStore {
  /** Why the ledger can't be used, if so. */
  readonly problem: Error | undefined;
  readonly #ledger: Ledger | undefined;
  readonly #now: () => number;
  readonly #changedMonths = new Set<string>();
  #isStateChanged = false;
  #batchDepth = 0;

  /** `root` is the folder that holds the folder `usage`. */
  constructor(root: string, now: () => number = Date.now) {
    this.#now = now;
    try {
      this.#ledger = readLedger(new UsageFiles(root));
    } catch (error) {
      this.problem = error as Error;
    }
  }

  /** Recorded again, a source keeps its first time and, of each counter, the larger value. */
  record(input: UsageRecordInput): UsageEvent {
    const { months, locations } = this.#open();
    const event = usageEvent(input);
    const name = locations.get(event.id) ?? event.occurredAt.slice(0, 7);
    const month = months.get(name) ?? new Map<string, UsageEvent>();
    const before = month.get(event.id);
    const recorded = before ? repeated(before, event) : event;
    if (!isDeepStrictEqual(before, recorded)) {
      months.set(name, month.set(event.id, recorded));
      locations.set(event.id, name);
      this.#changedMonths.add(name);
    }
    this.#flushNow();
    return structuredClone(recorded);
  }

  get(sourceId: string, origin: UsageOrigin): UsageEvent | undefined {
    const { months, locations } = this.#open();
    const id = usageEventId(origin, sourceId);
    return structuredClone(months.get(locations.get(id) ?? "")?.get(id));
  }

  setCoverage(row: UsageCoverage): void {
    const { state } = this.#open();
    const clean = coverageRow(row);
    if (!clean) throw new Error("Usage source information is unavailable.");
    state.coverage = [...state.coverage.filter(({ source }) => source !== clean.source), clean];
    this.#stateChanged();
  }

  getCheckpoint(sourceKey: string): UsageCheckpoint | undefined {
    return structuredClone(this.#open().state.checkpoints.get(usageHash(sourceKey)));
  }

  setCheckpoint(sourceKey: string, value: unknown): void {
    const { checkpoints } = this.#open().state;
    if (!isCheckpoint(value)) {
      throw new Error("Usage import progress could not be saved safely.");
    }
    checkpoints.set(usageHash(sourceKey), structuredClone(value));
    this.#stateChanged();
  }

  /** Writes what changes during `operation` only when that has ended. */
  async batch<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.#batchDepth += 1;
    try {
      return await operation();
    } finally {
      this.#batchDepth -= 1;
      this.#flushNow();
    }
  }

  /** Also writes again what has vanished from the disk. */
  flush(): void {
    const { files, months, state } = this.#open();
    files.ensureFolder();
    for (const name of months.keys()) if (!files.hasMonth(name)) this.#changedMonths.add(name);
    for (const name of this.#changedMonths) {
      files.writeMonth(name, months.get(name) ?? new Map());
      this.#changedMonths.delete(name);
    }
    if (!this.#isStateChanged && files.hasState()) return;
    files.writeState(state);
    this.#isStateChanged = false;
  }

  summary(options: UsageSummaryOptions = {}): UsageSummary {
    const { months, state } = this.#open();
    this.#flushNow();
    const names = [...months.keys()].toSorted();
    const events = names.flatMap((name) => [...(months.get(name)?.values() ?? [])]);
    return summarizeUsage(events, state.coverage, options, this.#now());
  }

  #open(): Ledger {
    if (!this.#ledger) throw new Error(this.problem?.message, { cause: this.problem });
    return this.#ledger;
  }

  #stateChanged(): void {
    this.#isStateChanged = true;
    this.#flushNow();
  }

  #flushNow(): void {
    if (this.#batchDepth === 0) this.flush();
  }
}

function readLedger(files: UsageFiles): Ledger {
  const state = files.hasState() ? files.readState() : { coverage: [], checkpoints: new Map() };
  state.coverage = state.coverage.flatMap((row) => coverageRow(row) ?? []);
  const months = new Map(files.monthNames().map((name) => [name, files.readMonth(name)]));
  const locations = new Map<string, string>();
  for (const [name, month] of months) for (const id of month.keys()) locations.set(id, name);
  return { files, state, months, locations };
}

function repeated(before: UsageEvent, now: UsageEvent): UsageEvent {
  const counters = tokens(largerCounters(before.tokens, now.tokens));
  return { ...now, occurredAt: before.occurredAt, ...(counters && { tokens: counters }) };
}

function largerCounters(a: UsageCounters = {}, b: UsageCounters = {}): UsageCounters {
  return eachCounter((key) => {
    const counts = [a[key], b[key]].filter(isCount);
    return counts.length > 0 ? Math.max(...counts) : undefined;
  });
}

function coverageRow(value: unknown): UsageCoverage | undefined {
  if (!isRecord(value)) return undefined;
  const { agent, notes, records } = value;
  const source = safeLabel(value.source);
  const status = usageCoverageSchema.shape.status.safeParse(value.status).data;
  const updatedAt = iso(value.updatedAt);
  if (!source || !status || !AGENTS.some((known) => known === agent)) return undefined;
  return {
    source,
    agent: agent as string,
    status,
    notes: Array.isArray(notes) ? notes.filter((note) => safeLabel(note)) : [],
    ...(updatedAt && { updatedAt }),
    ...(isCount(records) && { records }),
  };
}
