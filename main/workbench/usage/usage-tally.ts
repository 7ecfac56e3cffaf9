import type { UsageAggregate } from "@zundra/protocol/records/usage";
import { COUNT_KEYS, isCount, type UsageCounters } from "./usage-counters.ts";
import type { UsageEvent } from "./usage-event.ts";

/** Adds events up. */
export class UsageTally {
  readonly #sessions = new Set<string>();
  readonly #days = new Set<string>();
  readonly #kinds = { turn: 0, request: 0, media: 0, activity: 0 };
  readonly #outcomes = { completed: 0, failed: 0, cancelled: 0, unknown: 0 };
  readonly #sums: UsageCounters = {};
  /** Sums that grew beyond what a number holds exactly. */
  readonly #lostSums = new Set<keyof UsageCounters>();
  #tokenEvents = 0;
  #unknownTokenEvents = 0;

  /** How much was done: turns, or where there were none requests, media or the rest. */
  get activity(): number {
    const { turn, request, media, activity } = this.#kinds;
    return turn || request || media || activity;
  }

  add(event: UsageEvent, day: string): void {
    this.#sessions.add(event.session);
    this.#days.add(day);
    this.#kinds[event.kind] += 1;
    if (event.kind === "turn") this.#outcomes[event.status] += 1;
    if (event.accounting === "activity") return;
    this.#addSums(event.tokens);
    if (isCount(event.tokens?.total)) this.#tokenEvents += 1;
    else this.#unknownTokenEvents += 1;
  }

  addTally(other: UsageTally): void {
    for (const session of other.#sessions) this.#sessions.add(session);
    for (const day of other.#days) this.#days.add(day);
    addCounts(this.#kinds, other.#kinds);
    addCounts(this.#outcomes, other.#outcomes);
    for (const key of other.#lostSums) this.#loseSum(key);
    this.#addSums(other.#sums);
    this.#tokenEvents += other.#tokenEvents;
    this.#unknownTokenEvents += other.#unknownTokenEvents;
  }

  result(): UsageAggregate {
    const { turn, request, media } = this.#kinds;
    const { completed, failed, cancelled } = this.#outcomes;
    const sum = (key: keyof UsageCounters) => this.#sums[key] ?? null;
    return {
      sessions: this.#sessions.size,
      turns: turn,
      requests: request,
      media,
      completed,
      failed,
      cancelled,
      activeDays: this.#days.size,
      tokenEvents: this.#tokenEvents,
      unknownTokenEvents: this.#unknownTokenEvents,
      inputTokens: sum("input"),
      outputTokens: sum("output"),
      cachedInputTokens: sum("cachedInput"),
      cacheCreationTokens: sum("cacheCreation"),
      reasoningTokens: sum("reasoning"),
      totalTokens: sum("total"),
      tokensComplete:
        this.#unknownTokenEvents === 0 && this.#tokenEvents > 0 && this.#lostSums.size === 0,
    };
  }

  #addSums(counters: UsageCounters = {}): void {
    for (const key of COUNT_KEYS) {
      const count = counters[key];
      if (!isCount(count) || this.#lostSums.has(key)) continue;
      const sum = (this.#sums[key] ?? 0) + count;
      if (isCount(sum)) this.#sums[key] = sum;
      else this.#loseSum(key);
    }
  }

  #loseSum(key: keyof UsageCounters): void {
    delete this.#sums[key];
    this.#lostSums.add(key);
  }
}

function addCounts<Name extends string>(
  counts: Record<Name, number>,
  added: Record<Name, number>,
): void {
  for (const name of Object.keys(added) as Name[]) counts[name] += added[name];
}
