import type { IncomingMessage, Server } from "node:http";
import { secretKindOf } from "@zundra/protocol/secrets";
import { listenOnLoopback } from "@zundra/system/loopback-server";

/**
 * Whether a preview may answer: only to the user's own browser and to its own pages. Any website can ask for a port of
 * this computer, and may have its own name lead here. Pages of the program may show a preview in a frame: `framedBy`
 * are their origins.
 */
export function previewRequestAllowed(
  { method, headers }: Pick<IncomingMessage, "method" | "headers">,
  server: Pick<Server, "address">,
  framedBy: readonly string[] = [],
): boolean {
  const place = server.address();
  if (place === null || typeof place === "string") return false;
  const authority = `127.0.0.1:${place.port}`;
  const { host, origin, referer = "" } = headers;
  if (host !== authority) return false;
  if (origin !== undefined && origin !== `http://${authority}`) return false;
  const site = headers["sec-fetch-site"];
  if (site !== "cross-site" && site !== "same-site") return true;
  const isFrame = method === "GET" && headers["sec-fetch-dest"] === "iframe";
  return isFrame && framedBy.some((page) => referer === `${page}/`);
}

/** Gives the port: the wanted one, or another where that is in use. */
export async function listenPreviewServer(server: Server, port = 0): Promise<number> {
  try {
    return await listenOnLoopback(server, { port });
  } catch (error) {
    if (port === 0 || (error as NodeJS.ErrnoException).code !== "EADDRINUSE") throw error;
    return listenOnLoopback(server);
  }
}

const encodedTwice = /%[\da-f]{2}/i;
// oxlint-disable-next-line no-control-regex -- these are what it is about
const unusual = /[\\\u0000-\u001f\u007f]/;
/** What beside known secrets is never a part of a page. */
const withheld = /^(?:credentials|replay|account-session|secrets?)(?:\.|$)|\.crt$/i;

/**
 * The names on the way to what is asked for; nothing where it may not be had: secrets, hidden files, and whatever
 * could mean another path than it says. A development server has folders of its own: `@fs`, and caches among the
 * installed packages.
 */
export function previewPathSegments(
  target: string | undefined,
  isDevelopment = false,
): string[] | undefined {
  const path = decoded(target?.split("?", 1)[0] ?? "");
  if (!path?.startsWith("/") || path.startsWith("//")) return undefined;
  if (unusual.test(path) || encodedTwice.test(path)) return undefined;
  const segments = path.split("/").filter(Boolean);
  const packages = segments.indexOf("node_modules");
  const isWholePath = isDevelopment && segments[0] === "@fs";
  const isHidden = (name: string, place: number) => {
    if (!name.startsWith(".")) return false;
    const isCache = name === ".vite" || name === ".pnpm";
    return !(isDevelopment && isCache && packages >= 0 && place > packages);
  };
  const isRefused = (name: string, place: number) =>
    name === "." ||
    name === ".." ||
    // What of a whole path lies in the project is for those to judge who know where that is.
    (!isWholePath && (isHidden(name, place) || withheld.test(name) || secretKindOf(name)));
  return segments.some(isRefused) ? undefined : segments;
}

function decoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

/** Both ends are included. */
export interface ByteRange {
  first: number;
  last: number;
}

/** What a `Range` header asks for; nothing when that can't be had of a file of this size. */
export function rangeFor(header: string, size: number): ByteRange | undefined {
  const [, from = "", to = ""] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if ((from === "" && to === "") || size === 0) return undefined;
  const end = size - 1;
  const range =
    from === ""
      ? { first: Math.max(0, size - Number(to)), last: end }
      : { first: Number(from), last: to === "" ? end : Math.min(Number(to), end) };
  const isUsable = Number.isSafeInteger(range.first) && range.first <= range.last;
  return isUsable ? range : undefined;
}
