import type { BatchEntry } from "@zundra/gateway/tools/arguments";
import type { ToolCallResult } from "@zundra/protocol/tool-results";
import { textOf } from "@zundra/protocol/values";
import { sideBySide } from "@zundra/system/side-by-side";
import { failure, text, wordsOf } from "./tool-answers.ts";
import type { ExecuteOrder } from "./tool-call.ts";
import { batchRecord, failedPayload, type ToolNews } from "./tool-news.ts";
import { ToolRequest } from "./tool-request.ts";

/** How many items of a batch run at once. */
const mostAtOnce = 3;

export interface BatchSurroundings {
  news: ToolNews;
  /** Has the tool do one item. */
  run: (order: ExecuteOrder) => Promise<ToolCallResult>;
}

/** Does several calls as one. An item that fails leaves the others alone. */
export async function runBatch(
  entries: readonly BatchEntry[],
  order: ExecuteOrder,
  around: BatchSurroundings,
): Promise<ToolCallResult> {
  const { request, signal } = order;
  const items = entries.map(({ id, arguments: args }) => [
    id,
    { arguments: args, status: "pending" },
  ]) satisfies [string, object][];
  request.batch = { ...request.batch, items: new Map(items) };

  await sideBySide(entries, mostAtOnce, async (entry, index) => {
    if (!signal.aborted) await runItem(entry, index, order, around);
  });

  if (signal.aborted) interrupt(request);
  const found = batchRecord(request);
  const payload = signal.aborted ? { ...found, error: { code: "cancelled" } } : found;
  around.news.publishResult(request, payload);
  const words = textOf(payload.text) || (signal.aborted ? "Media request cancelled." : "");
  return {
    content: [text(words)],
    structuredContent: payload,
    ...(payload.error !== undefined && { isError: true }),
  };
}

async function runItem(
  { id, arguments: args }: BatchEntry,
  index: number,
  { request: parent, signal: outer, entry }: ExecuteOrder,
  around: BatchSurroundings,
): Promise<void> {
  const { lease, tool } = parent;
  const childId = `${parent.id}:batch:${index}`;
  const request = new ToolRequest(lease, { id: childId, tool, args }, { parent, id });
  const signal = AbortSignal.any([outer, request.controller.signal]);
  lease.requests.set(childId, request);
  around.news.publishPreview(request, { execution: { startedAt: new Date().toISOString() } });
  try {
    const work = around
      .run({ request, args, signal, entry })
      .catch(() => failure(outer.aborted ? "Reading cancelled." : "This batch item failed."));
    request.job = work;
    const result = await work;
    if (!request.isPublished) {
      const { structuredContent = {}, isError } = result;
      const code = signal.aborted ? "cancelled" : "batch-item-failed";
      around.news.publishResult(request, {
        ...failedPayload(request, structuredContent),
        ...(isError && { error: structuredContent.error ?? { code } }),
        text: wordsOf(result),
      });
    }
  } finally {
    lease.requests.delete(childId);
  }
}

/** What hadn't come to an end doesn't. */
function interrupt({ batch }: ToolRequest): void {
  const completedAt = new Date().toISOString();
  for (const [id, item] of batch?.items ?? []) {
    if (item.status !== "pending" && item.status !== "inProgress") continue;
    const { execution } = item;
    batch?.items.set(id, {
      ...item,
      status: "interrupted",
      error: { code: "cancelled" },
      ...(execution ? { execution: { ...execution, completedAt } } : {}),
    });
  }
}
