import { isDeepStrictEqual } from "node:util";
import {
  type UsageCoverage,
  usageCoverageSchema,
  type UsageSummary,
  type UsageSummaryOptions,
} from "@zundra/protocol/records/usage";
import { isRecord } from "@zundra/protocol/values";
import { type Clock, systemClock } from "@zundra/system/clock";
import { mapInSteps } from "@zundra/system/steps";
import { isCheckpoint, type UsageCheckpoint } from "./usage-checkpoint.ts";
import { eachCounter, isCount, tokens, type UsageCounters } from "./usage-counters.ts";
import {
  AGENTS,
  type UsageEvent,
  usageEvent,
  usageEventId,
  usageHash,
  type UsageRecordInput,
} from "./usage-event.ts";
import { iso, safeLabel } from "./usage-labels.ts";
import { UsageFiles, type UsageMonth, type UsageState } from "./usage-files.ts";
import { UsageQuestion, type UsageShare, UsageShares } from "./usage-summary.ts";

const stateName = "state";
/** How much longer than a save the pause after it is: a month with many events is written less often. */
const pausePerSave = 20;
const longestPauseMs = 30_000;

export interface UsageStoreOptions {
  /** Told what could not be saved where no caller waits for it. */
  onProblem: (error: unknown) => void;
  clock?: Clock;
}

/** An event as its source names it. */
type UsageKey = Pick<UsageRecordInput, "sourceId" | "origin" | "occurredAt">;

/** What can be done at once, in one go, while the months around some time are in memory. */
export interface OpenUsage {
  record: (input: UsageRecordInput) => UsageEvent;
  get: (key: UsageKey) => UsageEvent | undefined;
}

interface Ledger {
  files: UsageFiles;
  state: UsageState;
  /** Those that have been asked for. */
  months: Map<string, UsageMonth>;
  reading: Map<string, Promise<UsageMonth>>;
}

/**
 * The private record of what agents used on this computer. A month is read when it is first asked for, and held
 * in memory from then on; what changes is saved at once, but in the background. Where a file can't be read, the
 * operations that need it fail, and it stays as it is.
 */
export class UsageStore {
  readonly #root: string;
  readonly #onProblem: (error: unknown) => void;
  readonly #clock: Clock;
  #ledger: Ledger | undefined;
  /** Sums by day of the months that were asked for. */
  readonly #shares = new Map<string, { timeZone: string; shares: Promise<UsageShare[]> }>();
  /** The names of the files that are behind. */
  readonly #changed = new Set<string>();
  /** What still waits for its month to be read. */
  readonly #underway = new Set<Promise<unknown>>();
  #batchDepth = 0;
  #cancelSave: (() => void) | undefined;
  #saving: Promise<void> = Promise.resolve();
  /** By `performance.now()`. */
  #nextSaveAt = 0;

  /** `root` is the folder that holds the folder `usage`. */
  constructor(root: string, { onProblem, clock = systemClock }: UsageStoreOptions) {
    this.#root = root;
    this.#onProblem = onProblem;
    this.#clock = clock;
  }

  /** Recorded again, a source keeps its first time and, of each counter, the larger value. */
  record(input: UsageRecordInput): Promise<UsageEvent> {
    return this.around(input.occurredAt, ({ record }) => record(input));
  }

  /** What is recorded of a source so far. */
  get(key: UsageKey): Promise<UsageEvent | undefined> {
    return this.around(key.occurredAt, ({ get }) => get(key));
  }

  /** Calls `work` when everything is ready for what happened at some time. */
  async around<Result>(time: string, work: (usage: OpenUsage) => Result): Promise<Result> {
    const worked = this.#openMonths(time).then(() =>
      work({ record: (input) => this.#record(input), get: (key) => this.#get(key) }),
    );
    this.#underway.add(worked);
    try {
      return await worked;
    } finally {
      this.#underway.delete(worked);
    }
  }

  /** A source may have been recorded in the month before: one that can't be read is of no account for that. */
  async #openMonths(time: string): Promise<void> {
    const name = iso(time)?.slice(0, 7);
    if (!name) return;
    await this.#month(monthBefore(name)).catch(() => undefined);
    await this.#month(name);
  }

  #record(input: UsageRecordInput): UsageEvent {
    const event = usageEvent(input);
    const { name, month } = this.#monthOf(event);
    const before = month.get(event.id);
    const recorded = before ? repeated(before, event) : event;
    if (!isDeepStrictEqual(before, recorded)) {
      month.set(event.id, recorded);
      this.#shares.delete(name);
      this.#saveSoon(name);
    }
    return structuredClone(recorded);
  }

  #get({ sourceId, origin, occurredAt }: UsageKey): UsageEvent | undefined {
    const time = iso(occurredAt);
    if (!time) return undefined;
    const id = usageEventId(origin, sourceId);
    return structuredClone(this.#monthOf({ id, occurredAt: time }).month.get(id));
  }

  setCoverage(row: UsageCoverage): void {
    const { state } = this.#open();
    const clean = coverageRow(row);
    if (!clean) throw new Error("Usage source information is unavailable.");
    state.coverage = [...state.coverage.filter(({ source }) => source !== clean.source), clean];
    this.#saveSoon(stateName);
  }

  getCheckpoint(sourceKey: string): UsageCheckpoint | undefined {
    return structuredClone(this.#open().state.checkpoints.get(usageHash(sourceKey)));
  }

  setCheckpoint(sourceKey: string, value: unknown): void {
    const { checkpoints } = this.#open().state;
    if (!isCheckpoint(value)) {
      throw new Error("Usage import progress could not be saved safely.");
    }
    const key = usageHash(sourceKey);
    if (isDeepStrictEqual(checkpoints.get(key), value)) return;
    checkpoints.set(key, structuredClone(value));
    this.#saveSoon(stateName);
  }

  /** Saves what changes during `operation` only when that has ended, and before this completes. */
  async batch<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.#batchDepth += 1;
    try {
      return await operation();
    } finally {
      this.#batchDepth -= 1;
      if (this.#batchDepth === 0) await this.flush();
    }
  }

  /**
   * Completes when everything is on the disk, also what has only been asked to be recorded. Writes again what has
   * vanished from there.
   */
  async flush(): Promise<void> {
    await Promise.allSettled(this.#underway);
    this.#cancelSave?.();
    this.#cancelSave = undefined;
    const saving = this.#saving.then(() => this.#save());
    this.#saving = saving.catch(() => undefined);
    await saving;
  }

  async summary(options: UsageSummaryOptions = {}): Promise<UsageSummary> {
    const { files, months, state } = this.#open();
    const question = new UsageQuestion(options, this.#clock.now());
    const shares: UsageShare[] = [];
    for (const name of new Set([...files.monthNames(), ...months.keys()])) {
      shares.push(...(await this.#sharesOf(name, question)));
    }
    return question.answer(shares, state.coverage);
  }

  /** Only the months that have changed since the last summary are added up anew. */
  #sharesOf(name: string, { timeZone, dayOf }: UsageQuestion): Promise<UsageShare[]> {
    const known = this.#shares.get(name);
    if (known?.timeZone === timeZone) return known.shares;
    // What is recorded while we add up takes the sums away again.
    const shares = this.#addUp(name, new UsageShares(dayOf));
    this.#shares.set(name, { timeZone, shares });
    shares.catch(() => this.#shares.delete(name));
    return shares;
  }

  /** Months that nobody has asked for are passed through, and not held in memory for their sums. */
  async #addUp(name: string, shares: UsageShares): Promise<UsageShare[]> {
    const { files, months, reading } = this.#open();
    const month = months.get(name) ?? (await reading.get(name));
    if (month) await mapInSteps(month.values(), shares.add);
    else if (!(await files.readEvents(name, shares.add))) return [];
    return shares.list();
  }

  #open(): Ledger {
    if (!this.#ledger) {
      const files = new UsageFiles(this.#root, this.#onProblem);
      const state = files.readState();
      state.coverage = state.coverage.flatMap((row) => coverageRow(row) ?? []);
      this.#ledger = { files, state, months: new Map(), reading: new Map() };
    }
    return this.#ledger;
  }

  async #month(name: string): Promise<UsageMonth> {
    const { files, months, reading } = this.#open();
    const known = months.get(name);
    if (known) return known;
    const month = reading.get(name) ?? files.readMonth(name);
    reading.set(name, month);
    try {
      months.set(name, await month);
      return await month;
    } finally {
      reading.delete(name);
    }
  }

  /** The month in which an event was first recorded. When it comes again, its time may lie in the next one. */
  #monthOf({ id, occurredAt }: Pick<UsageEvent, "id" | "occurredAt">) {
    const { months } = this.#open();
    for (const [name, month] of months) if (month.has(id)) return { name, month };
    const name = occurredAt.slice(0, 7);
    const month = months.get(name);
    if (!month) throw new Error("Only what happened around the given time can be recorded now.");
    return { name, month };
  }

  #saveSoon(name: string): void {
    this.#changed.add(name);
    if (this.#batchDepth > 0 || this.#cancelSave) return;
    const pause = Math.max(this.#nextSaveAt - performance.now(), 0);
    this.#cancelSave = this.#clock.after(pause, () => {
      this.flush().catch(this.#onProblem);
    });
  }

  async #save(): Promise<void> {
    if (!this.#ledger) return;
    const { files, months, state } = this.#ledger;
    const started = performance.now();
    files.ensureFolder();
    if (!files.hasState()) this.#changed.add(stateName);
    for (const [name, month] of months) {
      if (month.size > 0 && !files.hasMonth(name)) this.#changed.add(name);
    }
    // The state comes last, and as it is now: it tells which events need not be imported again.
    const stateNow = { ...state, checkpoints: new Map(state.checkpoints) };
    const names = [...this.#changed].toSorted();
    this.#changed.clear();
    let failure: unknown;
    for (const name of names) {
      try {
        if (name !== stateName) await files.writeMonth(name, months.get(name) ?? new Map());
        else if (failure === undefined) await files.writeState(stateNow);
        else this.#changed.add(name);
      } catch (error) {
        this.#changed.add(name);
        failure ??= error;
      }
    }
    if (failure !== undefined) throw failure;
    const ended = performance.now();
    this.#nextSaveAt = ended + Math.min((ended - started) * pausePerSave, longestPauseMs);
  }
}

function monthBefore(name: string): string {
  const [year = 0, month = 0] = name.split("-").map(Number);
  return new Date(Date.UTC(year, month - 2)).toISOString().slice(0, 7);
}

function repeated(before: UsageEvent, now: UsageEvent): UsageEvent {
  const counters = tokens(largerCounters(before.tokens, now.tokens));
  const { occurredAt, session } = before;
  return { ...now, occurredAt, session, ...(counters && { tokens: counters }) };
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
