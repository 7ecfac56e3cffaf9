import { isGroundingRedirectHost } from "@zundra/protocol/addresses";
import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";
import { isCancellation } from "@zundra/system/limits";
import { thinkingConfig } from "../gemini/thinking.ts";
import { InteractionsError } from "../interactions.ts";
import type { GoogleClient } from "./google-client.ts";

type Fields = Record<string, unknown>;

/** What went wrong, in the form in which tools tell it. */
export interface Trouble {
  error?: string;
  errorCode?: string;
  httpStatus?: number;
}

export interface FoundSource {
  url: string;
  title?: string;
}

/** A page that the model has read itself. */
export interface ContextPage {
  url: string;
  /** "success", or why it wasn't read. */
  status: string;
}

export interface ModelAnswer {
  text: string;
  parts: readonly Fields[];
  sources: FoundSource[];
  /** Places that Google Maps vouches for. */
  places: Fields[];
  queries: string[];
  contextPages: ContextPage[];
  /** A piece of a page that must be shown where its search is used. */
  searchSuggestions: string;
  /** The service's word for how the answer ended. */
  ending: string;
  /** The model had more to say. Its text says so. */
  isCut: boolean;
}

export interface Question {
  parts: readonly Fields[];
  tools?: readonly Fields[];
  toolConfig?: Fields;
  /** How hard to think; "low" if nothing is said. */
  effort?: string;
  /** The form of a JSON answer. */
  schema?: Fields;
  config?: Fields;
}

/** Asks a model once. */
export async function askModel(
  client: GoogleClient,
  model: string,
  { parts, tools, toolConfig, effort = "low", schema, config }: Question,
  signal?: AbortSignal,
): Promise<ModelAnswer> {
  const answer = await client.generateContent(
    model,
    {
      contents: [{ role: "user", parts }],
      ...(tools && { tools }),
      ...(toolConfig && { toolConfig }),
      generationConfig: {
        thinkingConfig: { ...thinkingConfig(model, effort), includeThoughts: false },
        ...(schema && { responseMimeType: "application/json", responseJsonSchema: schema }),
        ...config,
      },
    },
    signal,
  );
  const candidate = answer.candidates?.[0] ?? {};
  const given = (candidate.content?.parts ?? []).filter(({ thought }) => thought !== true);
  const grounding = candidate.groundingMetadata ?? {};
  const chunks = recordsIn(grounding.groundingChunks);
  const entry = isRecord(grounding.searchEntryPoint) ? grounding.searchEntryPoint : {};
  const feedback = isRecord(answer.promptFeedback) ? answer.promptFeedback : {};
  const ending = textOf(candidate.finishReason) || textOf(feedback.blockReason);
  const text = given.map((part) => textOf(part.text)).join("");
  const isCut = ending === "MAX_TOKENS";
  return {
    text: isCut && text && !schema ? `${text}\n\n[The answer was cut here.]` : text,
    parts: given,
    sources: chunks.flatMap(({ web }) => sourceOf(web)),
    places: chunks.flatMap(({ maps }) => (isRecord(maps) ? [maps] : [])),
    queries: textsIn(grounding.webSearchQueries),
    contextPages: contextPagesOf(candidate.urlContextMetadata),
    searchSuggestions: textOf(entry.renderedContent),
    ending,
    isCut,
  };
}

/** Google's words for an answer that it keeps to itself. */
const refusals = new Set([
  "SAFETY",
  "RECITATION",
  "PROHIBITED_CONTENT",
  "BLOCKLIST",
  "SPII",
  "IMAGE_SAFETY",
]);

export const isRefusal = (ending: string): boolean => refusals.has(ending);

/** Why a model has said nothing, in a sentence for the agent. */
export function silenceOf({ ending }: Pick<ModelAnswer, "ending">): string {
  if (isRefusal(ending)) return "Google refused to answer this. Ask in another way.";
  return ending === "MAX_TOKENS" ? "The answer was too long." : "The model gave no answer.";
}

export const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((text) => typeof text === "string") : [];

function sourceOf(web: unknown): FoundSource[] {
  if (!isRecord(web) || typeof web.uri !== "string") return [];
  return [{ url: web.uri, ...(typeof web.title === "string" && { title: web.title }) }];
}

function contextPagesOf(metadata: unknown): ContextPage[] {
  return recordsIn(isRecord(metadata) ? metadata.urlMetadata : undefined).map((page) => ({
    url: textOf(page.retrievedUrl),
    status: textOf(page.urlRetrievalStatus).replace("URL_RETRIEVAL_STATUS_", "").toLowerCase(),
  }));
}

/** The JSON that a model has answered, whatever it put around it. */
export function jsonIn(text: string): Fields {
  const start = text.indexOf("{");
  try {
    const value: unknown = JSON.parse(text.slice(start, text.lastIndexOf("}") + 1));
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}

/**
 * Search results name their pages by addresses of Google's, which only lead there. Gives the real ones where they can
 * be told.
 */
export async function withRealAddresses<Source extends FoundSource>(
  sources: readonly Source[],
  resolve: (address: string) => Promise<string>,
): Promise<Source[]> {
  const real = await Promise.all(
    sources.map(async (source) =>
      isGroundingRedirectHost(source.url) ? { ...source, url: await resolve(source.url) } : source,
    ),
  );
  return [...new Map(real.map((source) => [source.url, source])).values()];
}

/** A failure of Google's service as an answer. A cancellation stays one. */
export function troubleOf(error: unknown, signal?: AbortSignal): Trouble {
  signal?.throwIfAborted();
  if (isCancellation(error)) throw error;
  if (!(error instanceof InteractionsError)) throw error;
  const { status } = error;
  return {
    error: sentenceFor(status),
    errorCode: codeFor(status),
    httpStatus: status,
  };
}

function sentenceFor(status: number): string {
  if (status === 402) return "No Google credit is left.";
  if (status === 429) return "Google's request limit is reached for now.";
  if (status === 408 || status === 504) return "Google's answer took too long.";
  return status >= 500 ? "Google's service failed." : "Google refused the request.";
}

function codeFor(status: number): string {
  if (status === 408 || status === 504) return "search-timeout";
  if (status === 429) return "rate-limited";
  if (status === 402) return "payment-required";
  return status >= 500 ? "search-upstream-failed" : "google-search-failed";
}
