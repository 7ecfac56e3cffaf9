import { isRecord } from "@zundra/protocol/values";
import { reportedTokenCounts } from "./reported-tokens.ts";
import { eachCounter, tokens, type UsageCounters } from "./usage-counters.ts";
import {
  type UsageEvent,
  usageHash,
  type UsageOrigin,
  type UsageRecordInput,
} from "./usage-event.ts";
import { iso } from "./usage-labels.ts";
import type { OpenUsage, UsageStore } from "./usage-store.ts";

/** One use of an agent, with the usage report as its runtime gave it. */
export interface UsageReport extends Omit<UsageRecordInput, "tokens" | "counter"> {
  usage?: unknown;
  /** "thread-total": the report counts from the beginning of the thread. */
  usageBasis?: string | undefined;
  /** Names the thread that is counted, where that isn't the session. */
  meterId?: string | undefined;
  /** The turn began its thread. */
  firstInSession?: boolean | undefined;
  /** What the thread had used before this turn, where somebody knows. */
  previousTotal?: UsageCounters | undefined;
}

/** Turns usage reports into events, and the running totals of threads into what each turn used. */
export class UsageRecorder {
  readonly #store: UsageStore;

  constructor(store: UsageStore) {
    this.#store = store;
  }

  recordTurn(report: UsageReport): Promise<UsageEvent> {
    return this.#store.around(report.occurredAt, (open) => this.#record(open, report));
  }

  /** Notes what a thread had used when it was first seen. */
  seedMeter(meterId: string, origin: UsageOrigin, total: UsageCounters, occurredAt: string): void {
    const counters = tokens(total);
    if (counters) this.#setMeter(meterKey(origin, meterId), "seed", occurredAt, counters);
  }

  #record(open: OpenUsage, report: UsageReport): UsageEvent {
    const { usage, usageBasis } = report;
    const hasTotal = isRecord(usage) && "total" in usage;
    if (usageBasis !== "thread-total" && !(hasTotal && "last" in usage)) {
      return open.record({ ...report, tokens: reportedTokenCounts(usage) });
    }
    const total = reportedTokenCounts(hasTotal ? usage.total : usage);
    return total ? this.#recordShare(open, report, total) : open.record(report);
  }

  /** Records what a turn added to the total of its thread, as far as that is known. */
  #recordShare(open: OpenUsage, report: UsageReport, total: UsageCounters): UsageEvent {
    const { sourceId, sessionId, origin, agent, occurredAt, firstInSession } = report;
    const { meterId = `${agent}:${sessionId}`, previousTotal } = report;
    const key = meterKey(origin, meterId);
    const checkpoint = this.#store.getCheckpoint(key);
    if (checkpoint !== undefined && !isMeter(checkpoint)) return open.record(report);

    const isLatest = !checkpoint || checkpoint.occurredAt <= (iso(occurredAt) ?? "");
    const stored = open.get(report);
    const baseline =
      stored?.counter?.baseline ??
      previousTotal ??
      (stored || !isLatest ? undefined : checkpoint?.total) ??
      (firstInSession ? zeros(total) : undefined);
    const share = baseline && difference(total, baseline);
    const event = open.record({
      ...report,
      tokens: share ?? stored?.tokens,
      counter: { meterId, baseline: share && baseline, total },
    });
    if (isLatest) this.#setMeter(key, usageHash(sourceId), occurredAt, total);
    return event;
  }

  #setMeter(key: string, event: string, occurredAt: string, total: UsageCounters): void {
    this.#store.setCheckpoint(key, {
      format: 1,
      event,
      occurredAt: iso(occurredAt) ?? null,
      total,
    });
  }
}

function meterKey(origin: UsageOrigin, meterId: string): string {
  return `meter:${origin}:${meterId}`;
}

function isMeter(value: unknown): value is { occurredAt: string; total: UsageCounters } {
  return isRecord(value) && value.format === 1;
}

function zeros(total: UsageCounters): UsageCounters {
  return eachCounter((name) => (total[name] === undefined ? undefined : 0));
}

/** Nothing when a counter has gone back: the thread then counts anew. */
function difference(total: UsageCounters, baseline: UsageCounters): UsageCounters | undefined {
  const share = eachCounter((name) => {
    const [now, before] = [total[name], baseline[name]];
    return now === undefined || before === undefined ? undefined : now - before;
  });
  return Object.values(share).some((count) => count < 0) ? undefined : share;
}
