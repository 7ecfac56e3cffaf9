import { batchResultsFor, queryResultsFor } from "@zundra/protocol/native-search-results";
import { settleStatus } from "@zundra/protocol/item-status";
import { isRecord } from "@zundra/protocol/values";
import { activityState } from "../../../content/turn-text.ts";
import { parseToolCall } from "../../../facts/tools/tool-call.ts";
import type { ShownItem } from "../turn/turn-items.ts";

type Fields = Record<string, unknown>;

/** One call that did several things at once, as one item for each of them. */
export interface ParallelCalls {
  isBatch: boolean;
  items: readonly ShownItem[];
}

const known = new WeakMap<ShownItem, { calls: ParallelCalls | undefined }>();

/** Nothing for a call that did one thing. The same items as long as the call is the same. */
export function parallelCallsOf(item: ShownItem): ParallelCalls | undefined {
  const earlier = known.get(item);
  if (earlier) return earlier.calls;
  const calls = batchOf(item) ?? queriesOf(item);
  known.set(item, { calls });
  return calls;
}

const textOf = (value: unknown) => (typeof value === "string" ? value : "");

function partStatus(part: Fields, item: ShownItem): string {
  const given = textOf(part.status) || "inProgress";
  const status = given === "partial" ? "completed" : given;
  return settleStatus(status, item.status ?? status);
}

function batchOf(item: ShownItem): ParallelCalls | undefined {
  const state = activityState(item);
  const hasResults = isRecord(item.mediaResult) && Array.isArray(item.mediaResult.batchResults);
  if ((state === "failed" || state === "declined") && !hasResults) return undefined;
  const tasks = batchResultsFor(item);
  if (!tasks || tasks.length === 0) return undefined;
  return {
    isBatch: true,
    items: tasks.map((task) => {
      const { batch: _, ...result } = task;
      const hasFailed = task.status === "failed";
      return {
        ...item,
        id: `${item.id}:${textOf(task.id)}`,
        arguments: task.arguments,
        error: task.error,
        progressNote: textOf(task.progressNote) || undefined,
        status: partStatus(task, item),
        mediaResult: result,
        result: { structuredContent: result, ...(hasFailed && { isError: true }) },
      };
    }),
  };
}

function queriesOf(item: ShownItem): ParallelCalls | undefined {
  const queries = queryResultsFor(item);
  if (!queries || queries.length < 2) return undefined;
  const { args } = parseToolCall(item);
  const { source, billing } = isRecord(item.mediaResult) ? item.mediaResult : {};
  return {
    isBatch: false,
    items: queries.map((query) => {
      const { queries: _, ...others } = args;
      return {
        ...item,
        id: `${item.id}:${textOf(query.id)}`,
        arguments: { ...others, query: query.query },
        status: partStatus(query, item),
        mediaResult: { ...query, source, billing, searchQueries: [query.query] },
        result: undefined,
      };
    }),
  };
}
