import type { GoogleClient } from "@zundra/gateway/research/google-client";
import type { BatchEntry } from "@zundra/gateway/tools/arguments";
import { longestReading } from "@zundra/gateway/tools/answer-length";
import type { ToolDefinition } from "@zundra/gateway/tools/catalog";
import {
  defaultModelId,
  GEMINI_AUXILIARY_MODEL,
  resolveGeminiModel,
} from "@zundra/protocol/models";
import type { ToolCallResult } from "@zundra/protocol/tool-results";
import type { Lease } from "./service/lease.ts";
import type { ToolServiceOptions } from "./service/service-options.ts";
import { cancelled, failure, text } from "./tool-answers.ts";
import { emptyLists, type ToolNews } from "./tool-news.ts";
import type { PaidProvider, ToolRequest } from "./tool-request.ts";
import { artifactDirectory, saveOwnedArtifact } from "./turn-artifacts.ts";

type Fields = Record<string, unknown>;

/** The way by which a call came: from an agent, or from the program itself for one of its own readers. */
export type ToolEntry = "mcp" | "native";

/** What a tool is to do, for which request. */
export interface ExecuteOrder {
  request: ToolRequest;
  args: unknown;
  signal: AbortSignal;
  entry: ToolEntry;
}

export interface CallSurroundings {
  options: ToolServiceOptions;
  news: ToolNews;
  /** Has the tool do several things as one call. */
  runBatch: (entries: readonly BatchEntry[], order: ExecuteOrder) => Promise<ToolCallResult>;
}

/** One call, as the function gets it that is the tool. */
export class ToolCall {
  readonly definition: ToolDefinition;
  readonly args: Fields;
  readonly signal: AbortSignal;
  readonly entry: ToolEntry;
  readonly request: ToolRequest;
  readonly surroundings: CallSurroundings;

  constructor(
    request: ToolRequest,
    call: Pick<ToolCall, "definition" | "args" | "signal" | "entry">,
    surroundings: CallSurroundings,
  ) {
    this.request = request;
    this.definition = call.definition;
    this.args = call.args;
    this.signal = call.signal;
    this.entry = call.entry;
    this.surroundings = surroundings;
  }

  get tool(): string {
    return this.definition.name;
  }

  get lease(): Lease {
    return this.request.lease;
  }

  get options(): ToolServiceOptions {
    return this.surroundings.options;
  }

  get gateway(): ToolServiceOptions["gateway"] {
    return this.options.gateway;
  }

  /** The model that Google is asked for: the turn's own, where that is one of Google's. */
  get model(): string {
    const own = resolveGeminiModel(this.lease.owner.model ?? "");
    return (own ?? resolveGeminiModel(defaultModelId))?.geminiModel ?? defaultModelId;
  }

  /** For small work, which the turn's own model would be too dear for. */
  get auxiliaryModel(): string {
    return resolveGeminiModel(GEMINI_AUXILIARY_MODEL)?.geminiModel ?? GEMINI_AUXILIARY_MODEL;
  }

  /** Bytes of what the tool reads that the agent can take. The items of a batch share them. */
  get readingLength(): number {
    const others = this.request.item?.parent.batch?.items.size ?? 1;
    return Math.floor(longestReading / others);
  }

  /** Says where an answer of Google's comes from, and who pays. */
  get googleProvenance(): Fields {
    return { source: "gemini", billing: this.lease.billingLabel };
  }

  /** Notes that the call costs something, so that it ends with whoever pays. */
  useProvider(provider: PaidProvider): void {
    this.request.provider = provider;
  }

  /** Fails without somebody who pays. */
  googleClient(apiVersion?: string): GoogleClient {
    const { spending } = this.request;
    return this.lease.googleClient((usage, model) => spending.add(usage, model), apiVersion);
  }

  progress(message: string): void {
    this.surroundings.news.progress(this.request, message);
  }

  preview(fields: Fields): void {
    if (!this.signal.aborted) this.surroundings.news.publishPreview(this.request, fields);
  }

  publish(fields: Fields): void {
    this.surroundings.news.publishResult(this.request, fields);
  }

  /** Tells the answer to the chat, and gives it to the agent with these words. */
  answer(words: string, fields: Fields, isError = false): ToolCallResult {
    this.publish(fields);
    return { content: [text(words)], structuredContent: fields, isError };
  }

  /** Nobody pays for Google: tells the agent what it can do instead. */
  unavailable(hint: string, fields: Fields = {}): ToolCallResult {
    const payload = {
      ...emptyLists(this.request),
      ...fields,
      error: {
        code: "google-source-unavailable",
        ...(this.lease.isOutOfCredit && { httpStatus: 402 }),
      },
    };
    this.publish(payload);
    return failure(hint, payload);
  }

  /** Fails when nobody waits for the call any more. */
  checkActive(): void {
    if (this.signal.aborted || !this.lease.isActive) throw cancelled();
  }

  save(extension: string, bytes: Uint8Array | string, stem?: string): Promise<string> {
    const directory = artifactDirectory(this.options.root, this.lease.owner);
    return saveOwnedArtifact(directory, extension, bytes, stem);
  }
}

/** A tool: the function that does what its definition says. Whatever it throws is told by one handler. */
export type ToolHandler = (call: ToolCall) => Promise<ToolCallResult>;
