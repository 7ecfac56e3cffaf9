import type { IncomingMessage, ServerResponse } from "node:http";
import { Readable, type Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import { throughLostNetwork } from "@zundra/gateway/lost-network";
import { acquireRequest, requestScope, type RequestSlot } from "@zundra/gateway/request-slots";
import { CONVERSATION_TITLE_MODEL } from "@zundra/protocol/conversation-title";
import { GEMINI_AUXILIARY_MODEL, resolveGeminiModel } from "@zundra/protocol/models";
import { isRecord, textOf } from "@zundra/protocol/values";
import { readAtMost } from "../../../network/read-at-most.ts";
import { injectZundraMedia } from "../home/media-injection.ts";
import type { MediaResource } from "../home/records.ts";
import { localizeNativeTitleRequest } from "../title-requests.ts";
import { ZundraAcpEventStream } from "./event-stream.ts";
import type { MemoryShare } from "./memory-budget.ts";
import type { RelayTurn } from "./relay-turn.ts";
import { RelayRefusal, tooLarge } from "./relay-error.ts";
import { outlineOf } from "./request-outline.ts";
import { inlineZundraToolOutputs, type ToolOutputContext } from "./tool-outputs.ts";
import { ZundraAcpUsageStream } from "./usage-stream.ts";

/** What stands in the engine's requests for something that only the program has. */
export interface RequestAdditions {
  getMedia?: (() => readonly MediaResource[]) | undefined;
  /** The user's words, which a title follows in their language. */
  getTitlePrompt?: (() => string) | undefined;
  getToolOutputContext?: (() => ToolOutputContext | undefined) | undefined;
}

export interface Operation {
  version: string;
  model: string;
  name: string;
  query: string;
}

export interface RelayedCallOptions {
  turn: RelayTurn;
  operation: Operation;
  request: IncomingMessage;
  response: ServerResponse;
  additions: RequestAdditions;
  /** Whether the connection is the engine's own. */
  isOwned: (signal: AbortSignal) => Promise<boolean>;
  isEngineAlive: () => boolean;
  /** What parts of the request must never be told. */
  secrets: readonly string[];
  fetch: typeof fetch;
}

/** In bytes. */
export const largestBody = 64 * 1024 * 1024;
const largestError = 128 * 1024;
const longestMessage = 2000;
const longestMs = 15 * 60_000;
const countingMs = 20_000;

/** What is sent on. */
interface Outgoing {
  model: string;
  body: Buffer;
  /** The thinking level, where it is chosen for each step. */
  level?: string | undefined;
  /** A step of an agent, and not small work beside it. */
  isAgents: boolean;
}

/** One question of the engine to a model, from its arrival to the end of the answer. */
export class RelayedCall {
  readonly #options: RelayedCallOptions;
  readonly #memory: MemoryShare;
  readonly #signal: AbortSignal;
  #slot: RequestSlot | undefined;

  constructor(options: RelayedCallOptions) {
    const { turn, response } = options;
    const hungUp = new AbortController();
    response.once("close", () => {
      if (!response.writableFinished) hungUp.abort();
    });
    this.#options = options;
    this.#memory = turn.memory.share();
    this.#signal = AbortSignal.any([turn.signal, hungUp.signal, AbortSignal.timeout(longestMs)]);
  }

  /** Fails with a `RelayRefusal`, or with whatever went wrong; `isOver` tells whether anybody still listens. */
  async answer(): Promise<void> {
    const { turn, isOwned } = this.#options;
    turn.active += 1;
    try {
      if (!(await isOwned(this.#signal))) {
        throw new RelayRefusal(403, "This connection is not owned by the active Zundra engine.");
      }
      await this.#relay(await this.#prepare(await this.#read()));
    } finally {
      this.#slot?.finish();
      this.#memory.release();
      turn.active -= 1;
    }
  }

  get isOver(): boolean {
    return this.#signal.aborted;
  }

  async #read(): Promise<Buffer> {
    const { request } = this.#options;
    const chunks: Buffer[] = [];
    // Left to itself, the loop would close the connection, and the engine would get no answer.
    const parts = request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>;
    for await (const chunk of parts) {
      const isTooLong = this.#memory.taken + chunk.length > largestBody;
      if (isTooLong || !this.#memory.reserve(chunk.length)) throw tooLarge();
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  }

  async #prepare(received: Buffer): Promise<Outgoing> {
    const { turn, operation, additions } = this.#options;
    const { getTitlePrompt, getMedia } = additions;
    const { model } = operation;
    if (model === GEMINI_AUXILIARY_MODEL) {
      const body = getTitlePrompt
        ? localizeNativeTitleRequest(received, getTitlePrompt())
        : received;
      const isTitle = body !== received;
      return {
        model: isTitle ? CONVERSATION_TITLE_MODEL : turn.meant(model),
        body: isTitle ? Buffer.from(body) : received,
        isAgents: false,
      };
    }
    const body = await injectZundraMedia(received, getMedia?.() ?? []);
    return { ...turn.route(model, body), body, isAgents: true };
  }

  async #relay(outgoing: Outgoing): Promise<void> {
    const { turn, operation, isEngineAlive, response } = this.#options;
    const { model } = outgoing;
    const { base } = turn.upstream;
    this.#slot = await acquireRequest(requestScope(turn.key, base, model), this.#signal);
    const body = await this.#complete(outgoing);
    const growth = Math.max(0, body.length - this.#memory.taken);
    if (body.length > largestBody || !this.#memory.reserve(growth)) throw tooLarge();
    if (!isEngineAlive() || this.#signal.aborted) {
      throw new RelayRefusal(403, "The Zundra engine session has ended.");
    }
    const counts = operation.name !== "countTokens";
    if (counts) turn.countCall();
    const { version, name, query } = operation;
    const address = `${base}/${version}/models/${model}:${name}${query}`;
    const answer = await this.#ask(address, body);
    const type = answer.headers.get("content-type") ?? "application/json";
    const [, form] = /^(application\/json|text\/event-stream)\s*(?:;|$)/i.exec(type) ?? [];
    if (!form) {
      await answer.body?.cancel();
      throw new RelayRefusal(
        502,
        "The configured Gemini endpoint returned an unexpected response.",
      );
    }
    response.writeHead(answer.status, { "content-type": type, "cache-control": "no-store" });
    response.flushHeaders();
    const isStream = form.toLowerCase() === "text/event-stream";
    const usage = new ZundraAcpUsageStream(isStream, (used) => {
      if (used && counts) turn.report(used);
    });
    const content = Readable.from(answer.body ?? [], { objectMode: false });
    const stages: Transform[] = isStream ? [new ZundraAcpEventStream(), usage] : [usage];
    await pipeline([content, ...stages, response], { signal: this.#signal });
  }

  /** What is known only now: the model that answers, and how much it can read. */
  async #complete({ model, body, level, isAgents }: Outgoing): Promise<Buffer> {
    const { operation, additions } = this.#options;
    if (operation.name === "countTokens") {
      return model === operation.model ? body : withCountedModel(body, model);
    }
    const levelled = level ? withThinkingLevel(body, level) : body;
    const known = isAgents ? resolveGeminiModel(model) : undefined;
    const context = known && additions.getToolOutputContext?.();
    if (!known || !context) return levelled;
    return inlineZundraToolOutputs(levelled, context, {
      inputTokens: Math.max(0, known.contextWindow - outputTokensOf(levelled, known.maxOutput)),
      maxBytes: Math.min(largestBody, body.length + this.#options.turn.memory.left),
      reserveBytes: (bytes) => this.#memory.reserve(bytes),
      countTokens: (candidate) => this.#countTokens(candidate, model),
    });
  }

  async #countTokens(candidate: Buffer, model: string): Promise<number | undefined> {
    const { turn, operation, fetch: ask } = this.#options;
    const start = Buffer.from(`{"generateContentRequest":{"model":"models/${model}",`);
    const body = Buffer.concat([start, candidate.subarray(1), Buffer.from("}")]);
    const address = `${turn.upstream.base}/${operation.version}/models/${model}:countTokens`;
    try {
      const signal = AbortSignal.any([this.#signal, AbortSignal.timeout(countingMs)]);
      const answer = await ask(address, requestOf(turn.key, body, signal));
      const text = answer.ok ? await readAtMost(answer, largestError) : undefined;
      const counted: unknown = text && JSON.parse(text.toString());
      const total = isRecord(counted) ? counted.totalTokens : undefined;
      return Number.isSafeInteger(total) && (total as number) >= 0 ? (total as number) : undefined;
    } catch {
      return undefined;
    }
  }

  /** Settles with a good answer, or fails with what may be told of a bad one. */
  async #ask(address: string, body: Buffer): Promise<Response> {
    const { turn, fetch: ask } = this.#options;
    const { onNetwork } = turn;
    let { key } = turn;
    const first = () => ask(address, requestOf(key, body, this.#signal));
    let answer = await throughLostNetwork(first, { onNetwork, signal: this.#signal });
    const renewed = answer.status === 401 ? await turn.renewKey(key) : undefined;
    if (renewed) {
      await answer.body?.cancel();
      key = renewed;
      answer = await ask(address, requestOf(key, body, this.#signal));
    }
    if (answer.ok) return answer;
    const seconds = Number(answer.headers.get("retry-after") ?? 0);
    const { status } = answer;
    this.#slot?.finish({ status, ...(seconds > 0 && { retryAfterMs: seconds * 1000 }) });
    throw new RelayRefusal(status, await this.#reasonOf(answer, key));
  }

  /** Pages of proxies are never passed on: they can tell more than the service would. */
  async #reasonOf(answer: Response, key: string): Promise<string> {
    let message = "The configured Gemini endpoint rejected this request.";
    try {
      const text = await readAtMost(answer, largestError);
      const body: unknown = text && JSON.parse(text.toString());
      const error = isRecord(body) && isRecord(body.error) ? body.error : {};
      message = textOf(error.message) || message;
    } catch {
      // It is no JSON.
    }
    const secrets = [key, ...this.#options.secrets];
    return secrets
      .reduce((rest, secret) => rest.replaceAll(secret, "[redacted]"), message)
      .slice(0, longestMessage);
  }
}

const requestOf = (key: string, body: Buffer, signal: AbortSignal): RequestInit => ({
  method: "POST",
  redirect: "error",
  headers: {
    "x-goog-api-key": key,
    "content-type": "application/json",
    accept: "application/json, text/event-stream",
  },
  body: new Uint8Array(body.buffer as ArrayBuffer, body.byteOffset, body.length),
  signal,
});

/** The body with a change; the body itself where it can't be read, since the service says that better. */
function changed(body: Buffer, change: (request: Record<string, unknown>) => boolean): Buffer {
  try {
    const { request, whole } = outlineOf(body);
    return isRecord(request) && change(request) ? whole() : body;
  } catch {
    return body;
  }
}

const withCountedModel = (body: Buffer, model: string) =>
  changed(body, ({ generateContentRequest: counted }) => {
    if (!isRecord(counted) || typeof counted.model !== "string") return false;
    counted.model = `models/${model}`;
    return true;
  });

const withThinkingLevel = (body: Buffer, level: string) =>
  changed(body, (request) => {
    const config = isRecord(request.generationConfig) ? request.generationConfig : {};
    const thinking = isRecord(config.thinkingConfig) ? config.thinkingConfig : {};
    const { thinkingLevel: earlier } = thinking;
    const isUpper = typeof earlier === "string" && earlier === earlier.toUpperCase();
    const thinkingLevel = isUpper ? level.toUpperCase() : level;
    request.generationConfig = { ...config, thinkingConfig: { ...thinking, thinkingLevel } };
    return true;
  });

function outputTokensOf(body: Buffer, most: number): number {
  // Most requests say nothing of it, and reading a whole conversation takes time.
  if (!body.includes("maxOutputTokens")) return most;
  let given: unknown;
  changed(body, ({ generationConfig: config }) => {
    given = isRecord(config) ? config.maxOutputTokens : undefined;
    return false;
  });
  return Number.isSafeInteger(given) && (given as number) > 0 ? (given as number) : most;
}
