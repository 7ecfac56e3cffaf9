import type { ClaudeEvent } from "./events.ts";

type JsonObject = Record<string, unknown>;

/** The message that a streamed answer stands for. */
export function joinMessage(events: readonly ClaudeEvent[]): object {
  const message: JsonObject = {};
  const content: JsonObject[] = [];
  for (const event of events) {
    const delta = event.delta as JsonObject;
    if (event.type === "message_start") Object.assign(message, event.message);
    if (event.type === "content_block_start") content.push({ ...(event.content_block as object) });
    if (event.type === "content_block_delta") addDelta(content.at(-1)!, delta);
    if (event.type === "message_delta") Object.assign(message, delta, { usage: event.usage });
  }
  return { ...message, content };
}

function addDelta(block: JsonObject, { type, ...delta }: JsonObject): void {
  if (type === "input_json_delta") {
    block.input = JSON.parse(String(delta.partial_json));
    return;
  }
  for (const [field, text] of Object.entries(delta))
    block[field] = String(block[field]) + String(text);
}
