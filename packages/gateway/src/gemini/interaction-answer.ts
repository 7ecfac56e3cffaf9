import { isRecord } from "@zundra/protocol/values";
import { type GeminiPiece, longestEvent } from "./answer.ts";
import type { GeminiPart } from "./content.ts";
import { readEvents } from "./event-stream.ts";
import { failureOf, InteractionsError } from "./failure.ts";

type JsonObject = Record<string, unknown>;

/** Reads an answer in steps as if it were one in parts. */
export async function* readInteraction(
  body: AsyncIterable<Uint8Array>,
): AsyncGenerator<GeminiPiece[], void> {
  const streamed = new Set<unknown>();
  for await (const events of readEvents(body, longestEvent)) {
    const records = events.filter(isRecord);
    yield records
      .flatMap((event) => partsOf(event, streamed))
      .map((part) => ({ type: "part", part }));
    if (records.some(isEnd)) return yield [{ type: "end", reason: "STOP" }];
  }
  throw new InteractionsError(502, "The model's answer broke off.");
}

const isEnd = ({ event_type: type }: JsonObject) => type === "interaction.completed";

/** What was not streamed comes with the end of its step. */
function partsOf(event: JsonObject, streamed: Set<unknown>): GeminiPart[] {
  const { event_type: type, index, delta, step, error } = event;
  if (isRecord(error)) throw failureOf(event, 502);
  if (type === "step.delta" && isRecord(delta)) {
    streamed.add(index);
    return [writtenPart(delta, isRecord(delta.content) ? delta.content.text : delta.text)];
  }
  if (type !== "step.stop" || !isRecord(step)) return [];
  if (step.type === "function_call") {
    const { id, name, arguments: args } = step;
    return [{ functionCall: { id, name, args } as NonNullable<GeminiPart["functionCall"]> }];
  }
  const contents = streamed.has(index) ? [] : (step.summary ?? step.content);
  return Array.isArray(contents)
    ? contents.filter(isRecord).map(({ text }) => writtenPart(step, text))
    : [];
}

function writtenPart({ type }: JsonObject, text: unknown): GeminiPart {
  const isThought = String(type).startsWith("thought");
  return { text: typeof text === "string" ? text : "", ...(isThought && { thought: true }) };
}
