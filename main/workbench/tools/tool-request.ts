import { reportedTokenCounts } from "../usage/reported-tokens.ts";
import { COUNT_KEYS, type UsageCounters } from "../usage/usage-counters.ts";
import { searchArgumentKey } from "./argument-key.ts";
import type { Lease } from "./service/lease.ts";

type Fields = Record<string, unknown>;

/** Whose paid service a call has used. */
export type PaidProvider = "gemini" | "codex";

/** What the models have cost that a call has asked. */
class Spending {
  #requests = 0;
  #model = "";
  #tokens: UsageCounters = {};

  add(usage: unknown, model: string): void {
    this.#requests += 1;
    this.#model = model;
    const counted = reportedTokenCounts(usage);
    for (const name of COUNT_KEYS) {
      const count = counted?.[name];
      if (count !== undefined) this.#tokens[name] = (this.#tokens[name] ?? 0) + count;
    }
  }

  get fields(): Fields {
    if (this.#requests === 0) return {};
    const hasTokens = Object.keys(this.#tokens).length > 0;
    return {
      ...(hasTokens && { usage: { ...this.#tokens } }),
      inferenceRequests: this.#requests,
      model: this.#model,
    };
  }
}

/** One item of a batch, as it stands. */
export type BatchItem = Fields & { status: string };

export interface Batch {
  /** In the order in which they were asked for. */
  items: Map<string, BatchItem>;
  /** How the questions were put together, for pictures. */
  grouping?: unknown;
}

/** A call that runs. */
export class ToolRequest {
  readonly id: string;
  readonly tool: string;
  readonly lease: Lease;
  readonly controller = new AbortController();
  /** Settles with the call. Never fails. */
  job: Promise<unknown> = Promise.resolve();
  readonly argumentKey: string | undefined;
  provider: PaidProvider | undefined;
  /** Its result was told. */
  isPublished = false;
  readonly spending: Spending;
  /** Arguments that the tool doesn't know. The items of a batch add theirs. */
  readonly unknown: Set<string>;
  /** The items of a call that does several things. */
  batch: Batch | undefined;
  /** The item of a batch that this call is. */
  readonly item: { parent: ToolRequest; id: string } | undefined;

  constructor(
    lease: Lease,
    { id, tool, args }: { id: string; tool: string; args: unknown },
    item?: ToolRequest["item"],
  ) {
    this.lease = lease;
    this.id = id;
    this.tool = tool;
    this.item = item;
    this.argumentKey = item ? undefined : searchArgumentKey(tool, args);
    this.spending = item ? item.parent.spending : new Spending();
    this.unknown = item ? item.parent.unknown : new Set();
  }

  noteUnknown(names: readonly string[]): void {
    for (const name of names) this.unknown.add(name);
  }
}
