import { lookup, type LookupAddress } from "node:dns";
import { get as getHttp, type IncomingMessage } from "node:http";
import { get as getHttps } from "node:https";
import type { LookupFunction } from "node:net";
import { Readable, type Transform } from "node:stream";
import type { ReadableStream } from "node:stream/web";
import { createBrotliDecompress, createGunzip } from "node:zlib";
import { isPublicReadUrl } from "@zundra/protocol/addresses";
import { withLimits } from "@zundra/system/limits";

/** Many sites turn away readers without a name. */
const readerName = "Mozilla/5.0 (compatible; Zundra)";
const maximumRedirects = 5;
const redirectStatuses = [301, 302, 303, 307, 308];

/** A page couldn't be read. `status` is what its server answered, where it did. */
export class PublicReadError extends Error {
  override name = "PublicReadError";
  readonly status: number | undefined;

  constructor(message: string, status?: number, options?: ErrorOptions) {
    super(message, options);
    this.status = status;
  }
}

export interface ReadOptions {
  signal?: AbortSignal | undefined;
  /** Of the answer as it is after unpacking. */
  maximumBytes: number;
  timeoutMs?: number;
  accept?: string;
  /** Gives the beginning of what is longer, in place of a failure. */
  mayCut?: boolean;
}

export interface PublicAnswer {
  /** Where it was found in the end. */
  address: string;
  /** As its server calls it. */
  type: string;
  bytes: Buffer;
  isCut: boolean;
}

/** The address is none of the public web, or leads to this computer or its network. */
export class PrivateAddressError extends PublicReadError {
  override name = "PrivateAddressError";
}

/** Reads what anybody may read on the web, for somebody else. */
export interface PublicWeb {
  read: (address: string, options: ReadOptions) => Promise<PublicAnswer>;
}

export type Connect = (
  address: string,
  request: { signal: AbortSignal; headers: Record<string, string> },
) => Promise<IncomingMessage>;

/**
 * Connects to public addresses alone. A public name can lead to a private address, and to another one each time it is
 * looked up, so the very address that is connected to counts.
 */
export function connectTo(isPublic: (address: string) => boolean): Connect {
  const isAllowed = ({ address, family }: LookupAddress) =>
    isPublic(`http://${family === 6 ? `[${address}]` : address}/`);

  const lookUpPublic: LookupFunction = (host, options, callback) => {
    lookup(host, { ...options, all: true }, (error, found) => {
      const [first] = error ? [] : found;
      if (!first) callback(error ?? new Error(`${host} has no address.`), "");
      else if (!found.every(isAllowed))
        callback(new PrivateAddressError(`${host} is not public.`), "");
      else if (options.all) callback(null, found);
      else callback(null, first.address, first.family);
    });
  };

  return (address, { signal, headers }) =>
    new Promise((resolve, reject) => {
      if (!isPublic(address)) throw new PrivateAddressError("This address is not public.");
      const get = new URL(address).protocol === "https:" ? getHttps : getHttp;
      const named = { "user-agent": readerName, ...headers };
      get(address, { lookup: lookUpPublic, signal, headers: named }, resolve).on("error", reject);
    });
}

/** Where an answer leads on, if it does. */
export function redirectTarget(status: number, location: string | null | undefined, from: string) {
  if (!redirectStatuses.includes(status) || !location) return undefined;
  return URL.canParse(location, from) ? new URL(location, from).href : undefined;
}

export interface PublicWebOptions {
  isPublic?: (address: string) => boolean;
  /**
   * Whether a proxy lies on the way. It looks names up itself, and only the program's own `fetch` knows the way to
   * it.
   */
  isProxied?: (address: string) => Promise<boolean>;
}

interface Answer {
  status: number;
  header: (name: string) => string;
  /** What the server wants to be told again, as it says so. */
  cookies: readonly string[];
  body: Readable;
}

/** Some sites answer only whoever brings back what they sent along on the way. Kept for one reading. */
class Cookies {
  readonly #known = new Map<string, Map<string, string>>();

  take(address: string, cookies: readonly string[]): void {
    const { hostname } = new URL(address);
    const own = this.#known.get(hostname) ?? new Map<string, string>();
    for (const cookie of cookies) {
      const [, name, value = ""] = /^\s*([^=;\s]+)=([^;]*)/.exec(cookie) ?? [];
      if (name) own.set(name, value.trim());
    }
    this.#known.set(hostname, own);
  }

  headersFor(address: string): Record<string, string> {
    const own = [...(this.#known.get(new URL(address).hostname) ?? [])];
    return own.length > 0 ? { cookie: own.map((pair) => pair.join("=")).join("; ") } : {};
  }
}

export function createPublicWeb({
  isPublic = isPublicReadUrl,
  isProxied = async () => false,
}: PublicWebOptions = {}): PublicWeb {
  const connect = connectTo(isPublic);

  async function ask(
    address: string,
    accept: string,
    cookies: Cookies,
    signal: AbortSignal,
  ): Promise<Answer> {
    if (!isPublic(address)) throw new PrivateAddressError("This address is not public.");
    const headers = { accept, ...cookies.headersFor(address) };
    if (await isProxied(address)) return askThroughProxy(address, headers, signal);
    const packed = { ...headers, "accept-encoding": "gzip, br" };
    const response = await connect(address, { signal, headers: packed });
    return {
      status: response.statusCode ?? 0,
      header: (name) => String(response.headers[name] ?? ""),
      cookies: response.headers["set-cookie"] ?? [],
      body: response,
    };
  }

  async function read(address: string, options: ReadOptions): Promise<PublicAnswer> {
    const { maximumBytes, accept = "*/*", mayCut = false, timeoutMs = 20_000 } = options;
    return withLimits({ signal: options.signal, timeoutMs }, async (signal) => {
      let place = address;
      const cookies = new Cookies();
      for (let redirects = 0; redirects <= maximumRedirects; redirects += 1) {
        const answer = await ask(place, accept, cookies, signal);
        const next = redirectTarget(answer.status, answer.header("location"), place);
        if (next === undefined) {
          const found = await bytesOf(answer, maximumBytes, mayCut);
          return { address: place, type: answer.header("content-type"), ...found };
        }
        answer.body.destroy();
        cookies.take(place, answer.cookies);
        place = next;
      }
      throw new PublicReadError("This address leads on and on.");
    });
  }

  return { read };
}

async function askThroughProxy(
  address: string,
  headers: Record<string, string>,
  signal: AbortSignal,
): Promise<Answer> {
  const named = { "user-agent": readerName, ...headers };
  const response = await fetch(address, { headers: named, signal, redirect: "manual" });
  // Tests of pages read this file, too, and know another type of this name.
  const body: unknown = response.body;
  return {
    status: response.status,
    // The answer has been unpacked on the way.
    header: (name) => (name === "content-encoding" ? "" : (response.headers.get(name) ?? "")),
    cookies: response.headers.getSetCookie(),
    body: body ? Readable.fromWeb(body as ReadableStream) : Readable.from([]),
  };
}

const unpackers: Readonly<Record<string, () => Transform>> = {
  gzip: createGunzip,
  "x-gzip": createGunzip,
  br: createBrotliDecompress,
};

/** The unpacked body. A small one can unpack to any size, so it is counted as it comes. */
async function bytesOf(
  { status, header, body }: Answer,
  maximumBytes: number,
  mayCut: boolean,
): Promise<{ bytes: Buffer; isCut: boolean }> {
  if (status < 200 || status >= 300) {
    body.destroy();
    throw new PublicReadError(`The server answered ${status}.`, status);
  }
  const encoding = header("content-encoding").trim().toLowerCase();
  const unpack = unpackers[encoding];
  if (encoding && encoding !== "identity" && !unpack) {
    body.destroy();
    throw new PublicReadError("The answer is packed in an unknown way.");
  }
  const unpacked = unpack ? body.pipe(unpack()) : body;
  body.on("error", (error) => unpacked.destroy(error));
  const chunks: Buffer[] = [];
  let length = 0;
  try {
    for await (const chunk of unpacked as AsyncIterable<Uint8Array>) {
      chunks.push(Buffer.from(chunk.buffer, chunk.byteOffset, chunk.byteLength));
      length += chunk.length;
      if (length <= maximumBytes) continue;
      if (!mayCut) throw new PublicReadError("The answer is too large.");
      return { bytes: Buffer.concat(chunks).subarray(0, maximumBytes), isCut: true };
    }
  } finally {
    body.destroy();
  }
  return { bytes: Buffer.concat(chunks), isCut: false };
}
