import { LineSplitter } from "@zundra/system/json-lines";

/**
 * The JSON values of an event stream, in handfuls: what comes together is passed on together. What is
 * no JSON is passed over. Ends with the stream, and closes it when nobody wants more.
 */
export async function* readEvents(
  body: AsyncIterable<Uint8Array>,
  maximumEventBytes: number,
): AsyncGenerator<unknown[], void> {
  const lines = new LineSplitter(maximumEventBytes);
  let held: string[] = [];
  for await (const chunk of body) {
    const events: unknown[] = [];
    const bytes = Buffer.from(chunk.buffer, chunk.byteOffset, chunk.byteLength);
    for (const line of lines.split(bytes)) {
      const text = line.toString().trimEnd();
      if (text.startsWith("data:")) held.push(text.slice(5));
      else if (text === "") held = finishEvent(held, events);
    }
    if (events.length > 0) yield events;
  }
}

function finishEvent(held: readonly string[], events: unknown[]): string[] {
  try {
    if (held.length > 0) events.push(JSON.parse(held.join("\n")));
  } catch {
    // The end mark that some services send, or a broken line.
  }
  return [];
}
