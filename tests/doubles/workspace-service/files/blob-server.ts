import type { IncomingMessage, ServerResponse } from "node:http";
import { createServer, type Server } from "node:https";
import { finished } from "node:stream/promises";
import { BodyTooLargeError, readBody } from "@zundra/system/request-body";
import type { Luck } from "../transport/luck.ts";
import { Refusal, refusalFrom, WrongRequest } from "../transport/refusal.ts";
import type { ServiceTime } from "../transport/service-time.ts";
import { type BlobStore, sha256 } from "./blob-store.ts";

interface BlobServerOptions {
  blobs: BlobStore;
  /** What the server shows to prove who it is. */
  key: string;
  certificate: string;
  luck: Luck;
  time: ServiceTime;
  complain: (text: string) => void;
  /** Pieces of long files are forgotten at once. */
  isTrusting: boolean;
}

/** The only place that pages reach by themselves. */
const pages = {
  "Access-Control-Allow-Origin": "https://app.zundra.invalid",
  "Access-Control-Allow-Methods": "GET, PUT",
  "Access-Control-Allow-Headers": "content-length, x-amz-checksum-sha256, if-none-match",
};
const largestObject = 512 * 1024 * 1024;
/** Only pieces of long files are of that size. */
const smallestPiece = 4 * 1024 * 1024;

/** Serves the blob store, to whoever has an address. */
export function createBlobServer(options: BlobServerOptions): Server {
  const { key, certificate: cert, complain } = options;
  return createServer({ key, cert }, (request, response) => {
    for (const [name, value] of Object.entries(pages)) response.setHeader(name, value);
    answer(request, response, options).catch((error: unknown) => {
      const place = `${request.method} ${request.url}`;
      if (!(error instanceof Refusal)) complain(`${place}: ${String(error)}`);
      response.writeHead(statusOf(error)).end();
    });
  });
}

async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  options: BlobServerOptions,
): Promise<void> {
  const { method = "", headers, url = "" } = request;
  const { origin = pages["Access-Control-Allow-Origin"] } = headers;
  if (origin !== pages["Access-Control-Allow-Origin"]) throw new WrongRequest("a foreign page");
  if (method === "OPTIONS") {
    response.writeHead(204).end();
    return;
  }
  const { blobs, luck } = options;
  const struck = luck.draw("request", `${method} blob`);
  if (struck?.name === "lineCut") {
    request.socket.destroy();
    return;
  }
  if (struck) throw refusalFrom(struck.name === "refuses" ? struck.value : "503 away");
  if (headers.authorization || headers.cookie) throw new WrongRequest("the address is the right");
  const { pathname: path, searchParams } = new URL(url, "https://blobs");
  const size = Number(headers["content-length"] ?? 0);
  const sum = String(headers["x-amz-checksum-sha256"] ?? "");
  blobs.check({ method, path, size, sum }, searchParams);
  if (method === "PUT" && options.isTrusting && size >= smallestPiece) {
    await finished(request.resume());
    blobs.write(path, Buffer.alloc(0));
  } else if (method === "PUT") await take(request, blobs, path, sum);
  const bytes = method === "GET" ? blobs.read(path) : Buffer.alloc(0);
  if (!bytes) throw new Refusal(404, "missing");
  send(response, bytes, options, `${method} blob`);
}

/** An object is there whole, or not at all, and is never replaced. */
async function take(request: IncomingMessage, blobs: BlobStore, path: string, sum: string) {
  if (request.headers["if-none-match"] !== "*")
    throw new WrongRequest("this could replace something");
  const bytes = await readBody(request, largestObject);
  if (sha256(bytes, "base64") !== sum) throw new WrongRequest("the bytes have another sum");
  if (blobs.read(path)) throw new Refusal(412, "there already");
  blobs.write(path, bytes);
}

function send(
  response: ServerResponse,
  bytes: Buffer,
  { luck, time }: BlobServerOptions,
  place: string,
): void {
  const struck = luck.draw("answer", place);
  response.setHeader("Content-Length", bytes.length);
  const finish = (content: Buffer) => response.writeHead(200).end(content);
  if (struck?.name === "slow") time.after(Number(struck.value ?? 60_000), () => finish(bytes));
  else if (struck?.name === "nonsense") finish(Buffer.alloc(bytes.length));
  else if (struck?.name === "answerLost" && bytes.length === 0) response.destroy();
  else if (struck?.name === "answerLost") {
    response.write(bytes.subarray(0, bytes.length / 2), () => response.destroy());
  } else finish(bytes);
}

function statusOf(error: unknown): number {
  if (error instanceof Refusal || error instanceof WrongRequest) return error.status;
  return error instanceof BodyTooLargeError ? 413 : 500;
}
