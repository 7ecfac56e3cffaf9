import { lookup, type LookupAddress } from "node:dns";
import { get as getHttp, type IncomingMessage } from "node:http";
import { get as getHttps } from "node:https";
import type { LookupFunction } from "node:net";
import { isGroundingRedirectHost, isPublicReadUrl } from "@zundra/protocol/addresses";
import { readPageTitle } from "./page-title.ts";

/** Many sites turn away readers without a name. */
const readerName = "Mozilla/5.0 (compatible; Zundra)";
const titleTimeoutMs = 5000;
const maximumPageBytes = 512 * 1024;
const maximumRedirects = 5;

/** Reads web pages for the user. `isPublic` tells which addresses may be asked at all. */
export function createSourceReader(isPublic: (address: string) => boolean) {
  const isAllowed = ({ address, family }: LookupAddress) =>
    isPublic(`http://${family === 6 ? `[${address}]` : address}/`);

  /** A public name can lead to a private address, so the address that is connected to counts too. */
  const lookUpPublic: LookupFunction = (host, options, callback) => {
    lookup(host, { ...options, all: true }, (error, found) => {
      const [first] = error ? [] : found;
      if (!first) callback(error ?? new Error(`${host} has no address.`), "");
      else if (!found.every(isAllowed)) callback(new Error(`${host} is not public.`), "");
      else if (options.all) callback(null, found);
      else callback(null, first.address, first.family);
    });
  };

  function open(address: string, signal: AbortSignal): Promise<IncomingMessage> {
    return new Promise((resolve, reject) => {
      if (!isPublic(address)) throw new Error("This address is not public.");
      const get = address.startsWith("https:") ? getHttps : getHttp;
      const headers = {
        accept: "text/html",
        "accept-encoding": "identity",
        "user-agent": readerName,
      };
      get(address, { lookup: lookUpPublic, signal, headers }, resolve).on("error", reject);
    });
  }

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

function redirectTarget(response: IncomingMessage, address: string): string | undefined {
  const { location } = response.headers;
  const isRedirect = [301, 302, 303, 307, 308].includes(response.statusCode ?? 0);
  return isRedirect && location ? new URL(location, address).href : undefined;
}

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
