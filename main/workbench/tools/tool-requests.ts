import { toolBatchEntries } from "@zundra/gateway/tools/arguments";
import type { ToolCallResult } from "@zundra/protocol/tool-results";
import { isRecord } from "@zundra/protocol/values";
import { setImmediate as nextRound } from "node:timers/promises";
import { runBatch } from "./tool-batches.ts";
import { failure, wordsOf } from "./tool-answers.ts";
import type { CallSurroundings, ExecuteOrder, ToolEntry } from "./tool-call.ts";
import { execute } from "./tool-routing.ts";
import { failedPayload, type ToolNews } from "./tool-news.ts";
import { ToolRequest } from "./tool-request.ts";
import type { Lease } from "./service/lease.ts";
import type { ToolServiceOptions } from "./service/service-options.ts";

/** Bytes. */
export const largestRequest = 1_048_576;

export interface CallOrder {
  lease: Lease;
  name: string;
  args: unknown;
  requestId: string;
  signal?: AbortSignal | undefined;
  entry?: ToolEntry;
}

/** Whether a call may have this id: the lease knows it by none other. */
export function isFreeRequestId(lease: Lease, id: unknown): id is string {
  return typeof id === "string" && id !== "" && id.length <= 128 && !lease.requests.has(id);
}

/** Runs calls of tools, each until its answer or its end. */
export class ToolRequests {
  readonly #around: CallSurroundings;

  constructor(options: ToolServiceOptions, news: ToolNews) {
    const run = (order: ExecuteOrder) => execute(order, this.#around);
    this.#around = {
      options,
      news,
      runBatch: (entries, order) => runBatch(entries, order, { news, run }),
    };
  }

  /** Never fails: what goes wrong is an answer, too. */
  async run(order: CallOrder): Promise<ToolCallResult> {
    const { lease, name, args, requestId } = order;
    if (!lease.isActive) return failure("This media turn has ended.");
    if (!isFreeRequestId(lease, requestId)) {
      return failure("A unique media request identifier is required.");
    }
    const size = sizeOf(name, args);
    if (size === undefined) return failure("Invalid media tool arguments.");
    if (size > largestRequest) return failure("The media request exceeds the local size limit.");

    const request = new ToolRequest(lease, { id: requestId, tool: name, args });
    const signal = AbortSignal.any([
      lease.controller.signal,
      request.controller.signal,
      ...(order.signal ? [order.signal] : []),
    ]);
    lease.requests.set(requestId, request);
    const answer = this.#answer(request, order, signal);
    request.job = answer;
    try {
      return await answer;
    } finally {
      lease.requests.delete(requestId);
    }
  }

  async #answer(request: ToolRequest, order: CallOrder, signal: AbortSignal) {
    let result: ToolCallResult;
    try {
      result = await this.#work(request, order, signal);
    } catch {
      result = signal.aborted
        ? failure("Media request cancelled.")
        : failure(
            "Media service request failed. Check the selected provider and account in Settings.",
          );
    }
    if (result.isError && !request.isPublished) this.#publishFailure(request, result, signal);
    const names = [...request.unknown].map((name) => `"${name.slice(0, 100)}"`);
    const note = `This tool doesn't know these arguments, and did without them: ${names.join(", ")}.`;
    return names.length > 0 ? { ...result, note } : result;
  }

  async #work(request: ToolRequest, order: CallOrder, signal: AbortSignal) {
    const { lease, tool, argumentKey } = request;
    const isKept = (tool === "search_images" || tool === "search_video") && argumentKey;
    const known = isKept ? lease.searchResults.get(`${tool}:${argumentKey}`) : undefined;
    if (known) {
      await nextRound();
      signal.throwIfAborted();
      return this.#repeat(request, known);
    }
    const result = await this.#execute(request, order, signal);
    if (isKept && !signal.aborted && isWhole(result)) {
      lease.searchResults.set(`${tool}:${argumentKey}`, result);
    }
    return result;
  }

  async #execute(request: ToolRequest, { args, entry = "mcp" }: CallOrder, signal: AbortSignal) {
    const order = { request, args, signal, entry };
    const isBatch = isRecord(args) && args.batch !== undefined;
    if (!isBatch) return execute(order, this.#around);
    const definition = request.lease.catalog.find(({ name }) => name === request.tool);
    if (!definition?.inputSchema.properties?.batch) {
      return failure("This tool does not support batch. Use its declared input fields.");
    }
    let entries;
    try {
      entries = toolBatchEntries(args);
    } catch (error) {
      return failure((error as Error).message, { error: { code: "invalid-media-input" } });
    }
    return this.#around.runBatch(entries, order);
  }

  /** The same search once more costs nothing, and finds the same. */
  #repeat(request: ToolRequest, known: ToolCallResult): ToolCallResult {
    const { usage: _usage, inferenceRequests: _requests, ...found } = known.structuredContent ?? {};
    const structuredContent = { ...found, reused: true };
    this.#around.news.publishResult(request, structuredContent);
    return { ...known, structuredContent };
  }

  #publishFailure(request: ToolRequest, result: ToolCallResult, signal: AbortSignal): void {
    const { structuredContent = {} } = result;
    const code = signal.aborted ? "cancelled" : "tool-request-failed";
    this.#around.news.publishResult(request, {
      text: wordsOf(result),
      ...failedPayload(request, structuredContent),
      error: structuredContent.error ?? { code },
    });
  }
}

/** In bytes; nothing for what can't be written down. */
function sizeOf(name: unknown, args: unknown): number | undefined {
  try {
    return Buffer.byteLength(JSON.stringify({ name, arguments: args }));
  } catch {
    return undefined;
  }
}

const flaws = ["partialFailure", "reviewWarning", "recoveryWarning", "error", "analysisError"];

/** Whether asking again could bring nothing better. */
function isWhole({ isError, structuredContent = {} }: ToolCallResult): boolean {
  const { batchResults } = structuredContent;
  const parts = Array.isArray(batchResults) ? batchResults.filter(isRecord) : [];
  return !isError && ![structuredContent, ...parts].some((part) => flaws.some((f) => part[f]));
}
