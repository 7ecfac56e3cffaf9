import type { UsageAggregate } from "@zundra/protocol/records/usage";
import { isCount, type UsageCounters } from "./usage-counters.ts";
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

  add(event: UsageEvent, day: string): void {
    this.#sessions.add(event.session);
    this.#days.add(day);
    this.#kinds[event.kind] += 1;
    if (event.kind === "turn") this.#outcomes[event.status] += 1;
    if (event.accounting !== "activity") this.#addTokens(event.tokens ?? {});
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

  #addTokens(counters: UsageCounters): void {
    if (isCount(counters.total)) this.#tokenEvents += 1;
    else this.#unknownTokenEvents += 1;
    for (const [name, value] of Object.entries(counters)) {
      const key = name as keyof UsageCounters;
      if (!isCount(value) || this.#lostSums.has(key)) continue;
      const sum = (this.#sums[key] ?? 0) + value;
      if (isCount(sum)) {
        this.#sums[key] = sum;
      } else {
        delete this.#sums[key];
        this.#lostSums.add(key);
      }
    }
  }
}
