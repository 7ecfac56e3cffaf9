import type { IncomingMessage } from "node:http";
import { isGroundingRedirectHost, isPublicReadUrl } from "@zundra/protocol/addresses";
import { readPageTitle } from "./page-title.ts";
import { connectTo, redirectTarget as targetOf } from "./research/public-web.ts";

const titleTimeoutMs = 5000;
const maximumPageBytes = 512 * 1024;
const maximumRedirects = 5;

/** Reads web pages for the user. `isPublic` tells which addresses may be asked at all. */
export function createSourceReader(isPublic: (address: string) => boolean) {
  const connect = connectTo(isPublic);
  const headers = { accept: "text/html", "accept-encoding": "identity" };
  const open = (address: string, signal: AbortSignal) => connect(address, { signal, headers });

  /** The title that the page gives itself; nothing when it has none or can't be read in time. */
  async function fetchSourceTitle(address: string): Promise<string | undefined> {
    try {
      const signal = AbortSignal.timeout(titleTimeoutMs);
      let place = address;
      for (let redirects = 0; redirects <= maximumRedirects; redirects += 1) {
        const response = await open(place, signal);
        const next = redirectTarget(response, place);
        if (next === undefined) return await titleOf(response);
        response.destroy();
        place = next;
      }
    } catch {
      // The link then shows its address.
    }
    return undefined;
  }

  /** Where a search result's link leads, without asking that page; the link itself when that can't be told. */
  async function resolveRedirectUrl(address: string, timeoutMs: number): Promise<string> {
    try {
      const signal = AbortSignal.timeout(timeoutMs);
      let place = address;
      for (let redirects = 0; redirects <= maximumRedirects; redirects += 1) {
        const response = await open(place, signal);
        response.destroy();
        const next = redirectTarget(response, place);
        if (next === undefined) break;
        if (!isGroundingRedirectHost(next)) return next;
        place = next;
      }
    } catch {
      // The reader then follows the link as it is.
    }
    return address;
  }

  return { fetchSourceTitle, resolveRedirectUrl };
}

export const { fetchSourceTitle, resolveRedirectUrl } = createSourceReader(isPublicReadUrl);

const redirectTarget = ({ statusCode = 0, headers }: IncomingMessage, address: string) =>
  targetOf(statusCode, headers.location, address);

async function titleOf(response: IncomingMessage): Promise<string | undefined> {
  const type = response.headers["content-type"] ?? "";
  const chunks: Buffer[] = [];
  let length = 0;
  if (response.statusCode === 200 && /html/i.test(type)) {
    for await (const chunk of response as AsyncIterable<Buffer>) {
      chunks.push(chunk);
      length += chunk.length;
      if (length >= maximumPageBytes || chunk.includes("</title>")) break;
    }
  }
  response.destroy();
  return readPageTitle(Buffer.concat(chunks).subarray(0, maximumPageBytes), type);
}
