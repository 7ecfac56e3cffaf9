import type { IncomingMessage, ServerResponse } from "node:http";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";

export interface GeminiUpstream {
  /** Without the API's version. */
  origin: string;
  key: string;
  fetchImpl: typeof fetch;
}

/** What the program asks of the API: models, interactions, and the files that belong to them. */
const operation =
  /^(\/upload)?\/v1(?:beta)?(\/(?:models|interactions|files)(?:[/:?][\w.:/?=&-]*)?)$/;
/** The key and what belongs to one connection are never among them. */
const toUpstream = /^(?:accept|content-type|x-goog-upload-.+)$/;
const toCaller = /^(?:content-type|retry-after|x-goog-upload-.+)$/;

/** Where the API answers a request; nothing for one that isn't passed on. Some of it exists as "v1beta" alone. */
export function relayedPath(url = ""): string | undefined {
  const [, upload = "", rest] = operation.exec(url) ?? [];
  return rest && !rest.includes("..") ? `${upload}/v1beta${rest}` : undefined;
}

/** Asks the Gemini API with our key what the caller asks, and passes its answer on while it comes. */
export async function relay(
  request: IncomingMessage,
  response: ServerResponse,
  path: string,
  { origin, key, fetchImpl }: GeminiUpstream,
): Promise<void> {
  const hungUp = new AbortController();
  response.once("close", () => hungUp.abort());
  const hasBody = request.method === "POST";
  const answer = await fetchImpl(`${origin}${path}`, {
    method: request.method ?? "GET",
    redirect: "error",
    headers: { ...chosen(Object.entries(request.headers), toUpstream), "x-goog-api-key": key },
    ...(hasBody && { body: Readable.toWeb(request) as ReadableStream<Uint8Array>, duplex: "half" }),
    signal: hungUp.signal,
  });
  response.writeHead(answer.status, {
    ...chosen([...answer.headers], toCaller),
    "cache-control": "no-store",
  });
  response.flushHeaders();
  await pipeline(Readable.from(answer.body ?? [], { objectMode: false }), response);
}

const chosen = (headers: readonly [string, unknown][], names: RegExp) =>
  Object.fromEntries(
    headers.flatMap(([name, value]) =>
      names.test(name) && typeof value === "string" ? [[name, value]] : [],
    ),
  );
