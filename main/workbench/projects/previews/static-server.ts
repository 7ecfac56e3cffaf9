import { closeSync, constants, createReadStream, fstatSync, openSync, readFileSync } from "node:fs";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { join } from "node:path";
import { pipeline } from "node:stream";
import { closedNetworkHeaders } from "@zundra/protocol/library-addresses";
import { quickBytes } from "@zundra/system/steps";
import { PreviewDoor } from "./preview-door.ts";
import { previewPathSegments, previewRequestAllowed, rangeFor } from "./request-rules.ts";
import { contentTypeOf, indexFile, realPathWithin, statusOf } from "./served-files.ts";

export interface StaticServerOptions {
  /** The origins of pages that may show it in a frame. */
  framedBy: readonly string[];
  /** Opens it to browsers. */
  key: string;
  /** Its pages reach nothing else. */
  isOffline: () => boolean;
}

/** Serves the files of one folder, given by its real path, to this computer's user alone. */
export function createStaticServer(
  directory: string,
  { framedBy, key, isOffline }: StaticServerOptions,
): Server {
  const door = new PreviewDoor(key);
  const server = createServer((request, response) => {
    if (!previewRequestAllowed(request, server, framedBy)) refuse(response, 403);
    else if (door.admits(request, response)) {
      if (isOffline()) response.setHeaders(new Map(Object.entries(closedNetworkHeaders)));
      serve(directory, request, response);
    }
  });
  return server;
}

function refuse(response: ServerResponse, status: number, headers: Record<string, string> = {}) {
  response.writeHead(status, { "Content-Length": 0, Connection: "close", ...headers }).end();
}

function serve(directory: string, request: IncomingMessage, response: ServerResponse): void {
  const { method, url = "" } = request;
  if (method !== "GET" && method !== "HEAD") {
    refuse(response, 405, { Allow: "GET, HEAD" });
    return;
  }
  const segments = previewPathSegments(url);
  if (!segments || segments.includes("node_modules")) {
    refuse(response, 404);
    return;
  }
  const path = join(directory, ...segments);
  // Another path than the real one leads through a link, or is a second name of the same file.
  if (realPathWithin(directory, path) !== path) refuse(response, 404);
  else if (!statusOf(path)?.isDirectory()) sendFile(path, request, response);
  else if (url.split("?", 1)[0]?.endsWith("/")) {
    const index = indexFile(path);
    if (index) sendFile(index, request, response);
    else refuse(response, 404);
  } else {
    const query = url.includes("?") ? url.slice(url.indexOf("?")) : "";
    const folder = `/${segments.map(encodeURIComponent).join("/")}/`;
    refuse(response, 308, { Location: folder + query });
  }
}

// Without O_NONBLOCK, opening a pipe that took the file's place would wait for a writer for ever.
const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

function sendFile(path: string, request: IncomingMessage, response: ServerResponse): void {
  const type = contentTypeOf(path);
  const file = type && openFile(path);
  if (!file) {
    refuse(response, 404);
    return;
  }
  const { fd, size } = file;
  const headers = {
    "Content-Type": type,
    "Cache-Control": "no-store",
    "X-Content-Type-Options": "nosniff",
    "Accept-Ranges": "bytes",
    Connection: "close",
  };
  const wanted = request.headers.range;
  if (wanted === undefined && size <= quickBytes) {
    const bytes = readAndClose(fd);
    if (bytes) response.writeHead(200, { ...headers, "Content-Length": bytes.length }).end(bytes);
    else refuse(response, 404);
    return;
  }
  const range = wanted === undefined ? { first: 0, last: size - 1 } : rangeFor(wanted, size);
  if (!range) {
    closeSync(fd);
    refuse(response, 416, { "Content-Range": `bytes */${size}` });
    return;
  }
  const { first, last } = range;
  response.writeHead(wanted === undefined ? 200 : 206, {
    ...headers,
    "Content-Length": last - first + 1,
    ...(wanted !== undefined && { "Content-Range": `bytes ${first}-${last}/${size}` }),
  });
  if (request.method === "HEAD") {
    closeSync(fd);
    response.end();
    return;
  }
  // Ends the reading when the browser leaves, and the answer when reading fails.
  pipeline(createReadStream(path, { fd, start: first, end: last }), response, () => {});
}

function openFile(path: string): { fd: number; size: number } | undefined {
  let fd: number | undefined;
  try {
    fd = openSync(path, flags);
    const status = fstatSync(fd);
    // A folder on the way may have become a link just now.
    if (status.isFile() && realPathWithin(path, path) === path) return { fd, size: status.size };
  } catch {
    // It has gone, or may not be read.
  }
  if (fd !== undefined) closeSync(fd);
  return undefined;
}

/** An agent may write the file just now: what is there counts, not what was. */
function readAndClose(fd: number): Buffer | undefined {
  try {
    return readFileSync(fd);
  } catch {
    return undefined;
  } finally {
    closeSync(fd);
  }
}
