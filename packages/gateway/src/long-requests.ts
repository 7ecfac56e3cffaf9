/** Where Node keeps the client behind its `fetch`; there is no other way to it without a package of its own. */
const place = Symbol.for("undici.globalDispatcher.1");

interface Limits {
  /** Until the answer begins, and between two pieces of it. */
  headersTimeout: number;
  bodyTimeout: number;
}

type Client = new (limits: Limits) => object;

let extended: Promise<void> | undefined;

/** Lets `fetch` wait for a model that thinks for long: by itself it gives up after five minutes. */
export function ensureLongTimeoutFetchDispatcher(timeoutMs = 15 * 60_000): Promise<void> {
  extended ??= extend(timeoutMs);
  return extended;
}

async function extend(timeoutMs: number): Promise<void> {
  // The client is there after the first use.
  await fetch("data:,");
  const holder = globalThis as { [place]?: object };
  const client = holder[place];
  if (!client) return;
  const Client = client.constructor as Client;
  holder[place] = new Client({ headersTimeout: timeoutMs, bodyTimeout: timeoutMs });
}
