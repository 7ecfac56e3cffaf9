import { isRecord } from "@zundra/protocol/values";

/** The records of a stream of server-sent events, as they arrive. */
export async function* readEvents(
  body: ReadableStream<Uint8Array<ArrayBuffer>>,
): AsyncGenerator<Record<string, unknown>> {
  const reader = body.pipeThrough(new TextDecoderStream()).getReader();
  let open = "";
  try {
    for (;;) {
      const { done, value = "" } = await reader.read();
      const events = (open + value).split("\n\n");
      open = done ? "" : (events.pop() ?? "");
      for (const event of events) yield* recordsOf(event);
      if (done) return;
    }
  } finally {
    await reader.cancel();
  }
}

function* recordsOf(event: string): Generator<Record<string, unknown>> {
  for (const line of event.split("\n")) {
    if (!line.startsWith("data:")) continue;
    try {
      const record: unknown = JSON.parse(line.slice(5));
      if (isRecord(record)) yield record;
    } catch {
      // Not for us.
    }
  }
}
