import { once } from "node:events";
import type { IncomingHttpHeaders, IncomingMessage, Server, ServerResponse } from "node:http";
import { defaultModelId } from "@zundra/protocol/models";
import type { GatewayCapabilities, GatewayOptions } from "../gateway-options.ts";
import type { AnswerUsage } from "../gemini/answer.ts";
import { type GeminiAccess, GeminiClient } from "../gemini/client.ts";
import { searchWeb } from "../gemini/web-search.ts";
import { createLocalServer } from "../local-server.ts";
import { resolveZundraAutoRoute } from "../model-routing.ts";
import { RefusedAnswerError } from "./answer-step.ts";
import { type AnswerPart, answerRequest } from "./answer.ts";
import { type GatewayFailure, gatewayFailure } from "./gateway-failure.ts";
import type { TranslationOrder } from "./translate.ts";
import type { PackedTranslation } from "./translation.ts";
import { Translator } from "./translator.ts";

/** Agents give up a stream that says nothing for some minutes, and a model may think for longer. */
const pingMs = 20_000;

/** Limits for each minute are common, and an agent would only ask again and again. */
const patienceMs = 120_000;

export interface AgentEvent {
  type: string;
  [more: string]: unknown;
}

/** What an agent's request says about itself, beside its content. */
export interface RequestFacts {
  owner?: string | undefined;
  sessionId?: string | undefined;
  hasAutomaticEffort?: boolean;
}

/** How one agent's maker lets programs speak with models. */
export interface AgentForm {
  agent: TranslationOrder["agent"];
  factsOf: (headers: IncomingHttpHeaders) => RequestFacts;
  /** Writes one answer, part by part. */
  createWriter: (model: string) => { write: (part: AnswerPart) => Iterable<AgentEvent> };
  /** The same answer in one piece. */
  join: (events: readonly AgentEvent[]) => object;
  models: () => object;
  tokenCount: (tokens: number) => object;
  /** Says why there is no answer; the answer may have begun. */
  fail: (response: ServerResponse, failure: GatewayFailure) => void;
}

/** Serves an agent as if it were its maker, and lets Gemini answer. Not yet listening. */
export function createAgentGateway(form: AgentForm, options: GatewayOptions): Server {
  const { apiKey, refreshKey, geminiBaseUrl, fetchImpl, localToken } = options;
  const baseUrl = () => geminiBaseUrl?.() ?? undefined;
  const access = { apiKey, refreshKey, baseUrl, fetchImpl, patienceMs };
  const translator = new Translator();
  const server = createLocalServer({
    token: localToken,
    answer: (request, response) =>
      new GatewayCall({ form, options, access, translator, request, response }).answer(),
  });
  return server.on("close", () => translator.close());
}

interface CallContext {
  form: AgentForm;
  options: GatewayOptions;
  access: GeminiAccess;
  translator: Translator;
  request: IncomingMessage;
  response: ServerResponse;
}

/** One request of an agent. */
class GatewayCall {
  readonly #context: CallContext;
  readonly #facts: RequestFacts;
  readonly #capabilities: GatewayCapabilities;
  readonly #client: GeminiClient;
  readonly #left = new AbortController();

  constructor(context: CallContext) {
    const { form, options, access, request, response } = context;
    this.#context = context;
    this.#facts = form.factsOf(request.headers);
    this.#capabilities = options.getCapabilities(this.#facts.owner);
    this.#client = new GeminiClient({ ...access, onNetwork: this.#capabilities.onNetwork });
    response.once("close", () => this.#left.abort());
  }

  async answer(): Promise<void> {
    const { form, request, response } = this.#context;
    const { pathname } = new URL(request.url ?? "/", "http://gateway");
    try {
      if (request.method === "GET" && pathname.endsWith("/models")) {
        sendJson(response, form.models());
      } else if (request.method === "POST") {
        const translation = await this.#translate();
        if (pathname.endsWith("/count_tokens")) await this.#countTokens(translation);
        else await this.#send(translation);
      } else {
        sendJson(response, {}, 404);
      }
    } catch (error) {
      if (this.#left.signal.aborted) response.destroy();
      else form.fail(response, gatewayFailure(error, this.#capabilities.onNetwork !== undefined));
    }
  }

  async #translate(): Promise<PackedTranslation> {
    const { form, translator, request } = this.#context;
    const {
      automaticThinking = false,
      webSearchSidecar,
      nativeSubscriptionReplay,
    } = this.#capabilities;
    const route = resolveZundraAutoRoute({ requestedModel: "auto", requestedEffort: "auto" });
    const settings = {
      automaticModel: route?.modelId ?? defaultModelId,
      hasAutomaticEffort: automaticThinking || (this.#facts.hasAutomaticEffort ?? false),
      canSearch: webSearchSidecar !== "off" && !nativeSubscriptionReplay,
      isReplay: nativeSubscriptionReplay ?? false,
    };
    return translator.translate({ agent: form.agent, settings }, request);
  }

  async #countTokens(translation: PackedTranslation): Promise<void> {
    const { form, response } = this.#context;
    const { model } = translation;
    const start = Buffer.from(`{"generateContentRequest":{"model":"models/${model}",`);
    const answer = await this.#client.ask(`models/${model}:countTokens`, {
      body: Buffer.concat([start, translation.json.subarray(1), Buffer.from("}")]),
      signal: this.#left.signal,
    });
    const { totalTokens } = (await answer.json()) as { totalTokens?: number };
    sendJson(response, form.tokenCount(totalTokens ?? 0));
  }

  async #send(translation: PackedTranslation): Promise<void> {
    if (translation.refusal) throw new RefusedAnswerError(translation.refusal);
    const { form, response } = this.#context;
    const writer = form.createWriter(translation.model);
    const events: AgentEvent[] = [];
    const ping = setInterval(() => {
      if (response.headersSent && !response.writableEnded)
        response.write(eventText({ type: "ping" }));
    }, pingMs);
    response.once("close", () => clearInterval(ping));
    for await (const parts of this.#parts(translation)) {
      const written = parts.flatMap((part) => [...writer.write(part)]);
      if (translation.isStreamed) await this.#write(written);
      else events.push(...written);
    }
    if (translation.isStreamed) response.end();
    else sendJson(response, form.join(events));
  }

  async *#parts(translation: PackedTranslation): AsyncGenerator<AnswerPart[], void> {
    const client = this.#client;
    const { signal } = this.#left;
    const { model } = translation;
    const onUsage = (tokens: AnswerUsage) => this.#report(model, tokens);
    const canReadPages = this.#capabilities.urlContext === true;
    const answer = answerRequest({
      client,
      translation,
      isReplay: this.#capabilities.nativeSubscriptionReplay ?? false,
      onUsage,
      signal,
      search: (begun) => searchWeb(begun, { client, model, canReadPages, onUsage, signal }),
    });
    for await (const parts of answer) {
      for (const part of parts) {
        if (part.type === "search") this.#capabilities.onWebSearch?.(part.entry);
      }
      yield parts;
    }
  }

  #report(model: string, tokens: AnswerUsage): void {
    const { sessionId } = this.#facts;
    this.#context.options.onUsage?.({ id: crypto.randomUUID(), sessionId, model, tokens });
  }

  /** Waits for an agent that reads more slowly than the model speaks. */
  async #write(events: readonly AgentEvent[]): Promise<void> {
    const { response } = this.#context;
    const text = events.map(eventText).join("");
    if (!response.headersSent) {
      response.writeHead(200, { "content-type": "text/event-stream", "cache-control": "no-store" });
    }
    if (text && !response.write(text)) await once(response, "drain", { signal: this.#left.signal });
  }
}

export function eventText(event: AgentEvent): string {
  return `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`;
}

export function sendJson(response: ServerResponse, value: object, status = 200): void {
  const headers = { "content-type": "application/json", "cache-control": "no-store" };
  response.writeHead(status, headers).end(JSON.stringify(value));
}
