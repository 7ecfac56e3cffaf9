import { isRecord } from "@zundra/protocol/values";
import type { GeminiPart } from "./content.ts";
import { readEvents } from "./event-stream.ts";
import { failureOf, InteractionsError } from "./failure.ts";

/** Tokens. The input has the cached ones in it, the output the thoughts. */
export interface AnswerUsage {
  input: number;
  cachedInput: number;
  output: number;
  reasoning: number;
  total: number;
}

export interface Grounding {
  queries: string[];
  sources: { url: string; title?: string }[];
}

/** What a model's answer is made of, in the order in which it comes. */
export type GeminiPiece =
  | { type: "usage"; usage: AnswerUsage }
  | { type: "part"; part: GeminiPart }
  | { type: "grounding"; grounding: Grounding }
  | { type: "end"; reason: string };

/** Bytes. Models say much less at once, and to hold more would take noticeable time. */
export const longestEvent = 8 * 1024 * 1024;
/** The service closes the stream with its last word; what comes after it is not waited for. */
const patienceAfterEndMs = 1_000;

/**
 * Reads a streamed answer, in the handfuls in which it comes. Fails when it breaks off before its end.
 * `leave` must end the stream, so that one that never closes holds up nobody.
 */
export async function* readAnswer(
  body: AsyncIterable<Uint8Array>,
  leave: () => void,
): AsyncGenerator<GeminiPiece[], void> {
  let reason: string | undefined;
  let timer: NodeJS.Timeout | undefined;
  try {
    for await (const events of readEvents(body, longestEvent)) {
      const records = events.filter(isRecord);
      yield records.flatMap(piecesOf);
      reason = records.map(endOf).find(Boolean) ?? reason;
      if (reason) timer ??= setTimeout(leave, patienceAfterEndMs);
    }
  } catch (error) {
    if (!reason) throw error;
  } finally {
    clearTimeout(timer);
  }
  if (!reason) throw new InteractionsError(502, "The model's answer broke off.");
  yield [{ type: "end", reason }];
}

type JsonObject = Record<string, unknown>;

const candidateOf = ({ candidates }: JsonObject): JsonObject => {
  const [candidate] = Array.isArray(candidates) ? (candidates as unknown[]) : [];
  return isRecord(candidate) ? candidate : {};
};

function endOf(event: JsonObject): string | undefined {
  const { finishReason } = candidateOf(event);
  if (typeof finishReason === "string") return finishReason;
  const feedback = isRecord(event.promptFeedback) ? event.promptFeedback : {};
  return typeof feedback.blockReason === "string" ? feedback.blockReason : undefined;
}

function piecesOf(event: JsonObject): GeminiPiece[] {
  if (isRecord(event.error)) throw failureOf(event, 502);
  const { content, groundingMetadata } = candidateOf(event);
  const pieces: GeminiPiece[] = [];
  if (isRecord(event.usageMetadata)) {
    pieces.push({ type: "usage", usage: usageOf(event.usageMetadata) });
  }
  const parts =
    isRecord(content) && Array.isArray(content.parts) ? (content.parts as unknown[]) : [];
  for (const part of parts) if (isRecord(part)) pieces.push({ type: "part", part });
  if (isRecord(groundingMetadata)) {
    pieces.push({ type: "grounding", grounding: groundingOf(groundingMetadata) });
  }
  return pieces;
}

const count = (value: unknown) => (typeof value === "number" ? value : 0);

function usageOf(usage: JsonObject): AnswerUsage {
  const input = count(usage.promptTokenCount) + count(usage.toolUsePromptTokenCount);
  const reasoning = count(usage.thoughtsTokenCount);
  const output = count(usage.candidatesTokenCount) + reasoning;
  const cachedInput = count(usage.cachedContentTokenCount);
  return { input, cachedInput, output, reasoning, total: input + output };
}

function groundingOf({ webSearchQueries, groundingChunks }: JsonObject): Grounding {
  const queries = Array.isArray(webSearchQueries) ? webSearchQueries : [];
  const chunks = Array.isArray(groundingChunks) ? groundingChunks.filter(isRecord) : [];
  return {
    queries: queries.filter((query) => typeof query === "string"),
    sources: chunks.flatMap(({ web }) => {
      if (!isRecord(web) || typeof web.uri !== "string") return [];
      return { url: web.uri, ...(typeof web.title === "string" && { title: web.title }) };
    }),
  };
}
