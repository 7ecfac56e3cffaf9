/** Where Node keeps the client behind its `fetch`; there is no other way to it without a package of its own. */
const place = Symbol.for("undici.globalDispatcher.1");

interface Limits {
  headersTimeout: number;
  bodyTimeout: number;
}

type Client = new (limits: Limits) => object;

/** What `fetch` asks with when it may wait so long for an answer to begin, and between two pieces of it. */
export async function patientClient(timeoutMs: number): Promise<object | undefined> {
  // The client is there after the first use.
  await fetch("data:,");
  const client = (globalThis as { [place]?: object })[place];
  if (!client) return undefined;
  const Client = client.constructor as Client;
  return new Client({ headersTimeout: timeoutMs, bodyTimeout: timeoutMs });
}

let patient: Promise<object | undefined> | undefined;
const modelClient = () => (patient ??= patientClient(15 * 60_000));

/** `fetch` for whoever asks a model that may think for long: by itself it gives up after five minutes. */
export const fetchPatiently: typeof fetch = async (input, init) =>
  fetch(input, { ...init, dispatcher: await modelClient() } as RequestInit);

let extended: Promise<void> | undefined;

/** The same for every `fetch` of this process. */
export function ensureLongTimeoutFetchDispatcher(): Promise<void> {
  extended ??= extend();
  return extended;
}

async function extend(): Promise<void> {
  const client = await modelClient();
  if (client) Object.assign(globalThis, { [place]: client });
}
