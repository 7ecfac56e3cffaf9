import { isRecord } from "@zundra/protocol/values";
import { GeminiClient } from "./gemini/client.ts";
import { readEvents } from "./gemini/event-stream.ts";
import { failureOf, InteractionsError } from "./gemini/failure.ts";
import { withUploads, type UploadInput } from "./gemini/uploads.ts";
import { MediaInputError } from "./media-input-error.ts";

export { InteractionsError, MediaInputError };
export type { UploadInput };

/** An event can hold a whole picture. */
const longestEvent = 64 * 1024 * 1024;

type JsonObject = Record<string, unknown>;

/** A request to the API's interactions endpoint. */
export interface InteractionRequest {
  model: string;
  /** A text, or parts (text, image, …) and steps (user_input, function_result, …). */
  input: string | readonly JsonObject[];
  /** Whether Google keeps the interaction, to be continued later. */
  store?: boolean;
  system_instruction?: string;
  tools?: readonly JsonObject[];
  response_format?: JsonObject | readonly JsonObject[];
  generation_config?: JsonObject;
  [more: string]: unknown;
}

export interface InteractionStep {
  type: string;
  content?: readonly JsonObject[];
  [more: string]: unknown;
}

export interface Interaction {
  id?: string;
  model?: string;
  /** "completed", "failed", "incomplete", … */
  status?: string;
  output_text?: string;
  steps?: readonly InteractionStep[];
  usage?: JsonObject;
  usageMetadata?: JsonObject;
  [more: string]: unknown;
}

/** One event of a streamed interaction, such as "step.delta". */
export interface InteractionEvent {
  event_type: string;
  index?: number;
  delta?: { type?: string; text?: string; content?: { text?: string }; [more: string]: unknown };
  step?: InteractionStep;
  interaction?: Interaction;
  [more: string]: unknown;
}

/** The answer to a request for content. */
export interface GeneratedContent {
  candidates?: readonly {
    content?: { parts?: readonly JsonObject[] };
    finishReason?: string;
    groundingMetadata?: JsonObject;
    [more: string]: unknown;
  }[];
  usageMetadata?: JsonObject;
  modelVersion?: string;
  [more: string]: unknown;
}

export interface InteractionsClientOptions {
  apiKey: string;
  /** Gives a key for one that was refused; nothing when there is none. */
  refreshKey?: (() => Promise<unknown> | undefined) | undefined;
  baseUrl?: string | undefined;
  apiVersion?: string | undefined;
  /** Hears once of each request that a model has answered. */
  onUsage?: ((usage: JsonObject, model: string) => void) | undefined;
  fetchImpl?: typeof fetch | undefined;
}

/** Asks Gemini models on one key. Every failure of the service is an `InteractionsError`. */
export class InteractionsClient {
  readonly #client: GeminiClient;
  readonly #version: string | undefined;
  readonly #onUsage: InteractionsClientOptions["onUsage"];

  constructor({
    apiKey,
    refreshKey,
    baseUrl,
    apiVersion,
    onUsage,
    fetchImpl,
  }: InteractionsClientOptions) {
    let key = apiKey;
    const renew = refreshKey && (async () => (key = textOr(await refreshKey(), key)));
    this.#client = new GeminiClient({
      apiKey: () => key,
      refreshKey: renew,
      baseUrl: () => baseUrl,
      fetchImpl,
    });
    this.#version = apiVersion;
    this.#onUsage = onUsage;
  }

  async create(request: InteractionRequest, signal?: AbortSignal): Promise<Interaction> {
    const interaction = await this.#answer<Interaction>(
      "interactions",
      request,
      signal,
      this.#version,
    );
    this.#report(
      interaction.usage ?? interaction.usageMetadata,
      interaction.model ?? request.model,
    );
    return interaction;
  }

  /** The same, event by event. */
  async *stream(
    request: InteractionRequest,
    signal?: AbortSignal,
  ): AsyncGenerator<InteractionEvent, void> {
    const { body } = await this.#client.ask("interactions?alt=sse", {
      body: JSON.stringify({ ...request, stream: true }),
      signal,
      version: this.#version,
    });
    let usage: unknown;
    let { model } = request;
    for await (const events of readEvents(body!, longestEvent)) {
      for (const event of events.filter(isRecord)) {
        if (isRecord(event.error)) throw failureOf(event, 500);
        if (isRecord(event.interaction)) {
          usage = event.interaction.usage ?? usage;
          model = textOr(event.interaction.model, model);
        }
        yield event as InteractionEvent;
      }
    }
    this.#report(usage, model);
  }

  async generateContent(
    model: string,
    body: JsonObject,
    signal?: AbortSignal,
    version = this.#version,
  ): Promise<GeneratedContent> {
    const path = `models/${encodeURIComponent(model)}:generateContent`;
    const content = await this.#answer<GeneratedContent>(path, body, signal, version);
    this.#report(content.usageMetadata, content.modelVersion ?? model);
    return content;
  }

  /** Lends `consume` the addresses of the files, in their order. They are deleted afterwards. */
  withUploadedFiles<Result>(
    files: readonly UploadInput[],
    signal: AbortSignal | undefined,
    consume: (addresses: string[]) => Promise<Result>,
  ): Promise<Result> {
    return withUploads(this.#client, files, signal, consume);
  }

  async #answer<Answer>(
    path: string,
    body: JsonObject,
    signal: AbortSignal | undefined,
    version: string | undefined,
  ): Promise<Answer> {
    const response = await this.#client.ask(path, { body: JSON.stringify(body), signal, version });
    const answer: unknown = await response.json().catch(() => undefined);
    signal?.throwIfAborted();
    if (!isRecord(answer))
      throw new InteractionsError(502, "The Gemini API's answer can't be read.");
    return answer as Answer;
  }

  #report(usage: unknown, model: string): void {
    if (isRecord(usage)) this.#onUsage?.(usage, model);
  }
}

const textOr = (value: unknown, other: string) =>
  typeof value === "string" && value ? value : other;
