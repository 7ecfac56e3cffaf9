import { type FileHandle, open, writeFile } from "node:fs/promises";
import { isStoreAddress } from "@zundra/protocol/signed-addresses";
import { type BridgeContext, BridgeError } from "../context.ts";
import type { ServiceCalls, TextOrFile } from "./engine/sync-orders.ts";

/** Shorter answers go along with the message. */
const longAnswer = 64 * 1024;
const longestAnswer = 256 * 1024 * 1024;
const pieceBytes = 256 * 1024;

export interface ServiceCallsOptions {
  context: Pick<BridgeContext, "send" | "now" | "stopped">;
  blobHostSuffix: string;
}

export type AnsweredCalls = {
  [Name in keyof ServiceCalls]: (
    call: Parameters<ServiceCalls[Name]>[0],
  ) => Promise<ReturnType<ServiceCalls[Name]>>;
};

/** Reaches the workspace service and its store for the sync, which has no token and no way into the net. */
export function answerServiceCalls(options: ServiceCallsOptions): AnsweredCalls {
  const { context, blobHostSuffix } = options;
  const { stopped: signal } = context;
  const expectStore = (url: string) => {
    if (!isStoreAddress(url, blobHostSuffix)) throw new Error("Invalid workspace blob location");
  };
  return {
    async api({ path, method, body, answer }) {
      const source = body && "file" in body ? await open(body.file) : undefined;
      try {
        const size = (await source?.stat())?.size ?? 0;
        const long = source && { stream: streamPart(source, 0, size), size };
        const short = body && "text" in body ? body.text : undefined;
        const response = await context.send(path, method, long ?? short);
        return { ...(await keepAnswer(response, answer)), now: context.now() };
      } finally {
        await source?.close();
      }
    },
    async upload({ upload: { url, headers, size }, file, offset }) {
      expectStore(url);
      const source = await open(file);
      try {
        const request: RequestInit & { duplex: "half" } = {
          method: "PUT",
          headers,
          body: size > 0 ? streamPart(source, offset, size, { isProven: true }) : "",
          duplex: "half",
          redirect: "error",
          signal,
        };
        const response = await fetch(url, request);
        await response.body?.cancel();
        return response.status;
      } finally {
        await source.close();
      }
    },
    async download({ url, size, file }) {
      expectStore(url);
      const { ok, body, headers } = await fetch(url, { redirect: "error", signal });
      if (!ok || !body || Number(headers.get("content-length")) !== size) {
        await body?.cancel();
        return false;
      }
      await writeFile(file, atMost(body as AsyncIterable<Uint8Array>, size), {
        flag: "wx",
        mode: 0o600,
      });
      return true;
    },
  };
}

/**
 * With new memory for each piece, a long file would take twice the time, so one buffer can serve all. That is safe only
 * as long as `fetch` refuses redirects: else it keeps a copy of the request and reads ahead, into what is still going
 * out. Where nobody proves the bytes, each piece has its own.
 */
function streamPart(
  file: FileHandle,
  offset: number,
  size: number,
  { isProven = false } = {},
): ReadableStream<Uint8Array> {
  const newBuffer = () => Buffer.allocUnsafeSlow(Math.min(pieceBytes, size));
  const shared = isProven ? newBuffer() : undefined;
  const end = offset + size;
  let at = offset;
  const pull = async (stream: ReadableStreamDefaultController<Uint8Array>) => {
    const buffer = shared ?? newBuffer();
    const { bytesRead } = await file.read(buffer, 0, Math.min(buffer.length, end - at), at);
    if (bytesRead === 0) throw new BridgeError("workspace_changed_during_sync");
    at += bytesRead;
    stream.enqueue(buffer.subarray(0, bytesRead));
    if (at === end) stream.close();
  };
  return new ReadableStream({ pull }, { highWaterMark: 0 });
}

/** Whatever is long goes to the file while it comes in: put together here, it would hold the program up. */
async function keepAnswer({ body }: Response, file: string): Promise<TextOrFile> {
  if (!body) return { text: "" };
  const parts = atMost(body as AsyncIterable<Uint8Array>, longestAnswer, "manifest_too_large");
  const start: Uint8Array[] = [];
  let length = 0;
  while (length < longAnswer) {
    const { value, done } = await parts.next();
    if (done) return { text: Buffer.concat(start).toString() };
    start.push(value);
    length += value.length;
  }
  const all = async function* () {
    yield* start;
    yield* parts;
  };
  await writeFile(file, all(), { flag: "wx", mode: 0o600 });
  return { file };
}

async function* atMost(
  stream: AsyncIterable<Uint8Array>,
  size: number,
  code = "workspace_integrity",
): AsyncGenerator<Uint8Array, void, void> {
  let length = 0;
  for await (const bytes of stream) {
    length += bytes.length;
    if (length > size) throw new BridgeError(code);
    yield bytes;
  }
}
