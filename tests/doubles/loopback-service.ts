import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { readBody } from "@zundra/system/request-body";

export interface RecordedRequest {
  method: string;
  /** With its query. */
  path: string;
  headers: Record<string, string>;
  /** What a JSON body says; nothing for any other. */
  body: unknown;
  bytes: Buffer;
}

export interface LoopbackService {
  url: string;
  /** In the order in which they came. */
  requests: RecordedRequest[];
  /** Nobody can reach it until the function that comes back is called. */
  unplug: () => Promise<() => Promise<void>>;
  /** Ends all connections too. Can be called twice. */
  close: () => Promise<void>;
}

export type Answer = (request: RecordedRequest, response: ServerResponse) => void | Promise<void>;

/** Serves on a port of its own until it is closed, and keeps every request on record. */
export async function startLoopbackService(answer: Answer): Promise<LoopbackService> {
  const requests: RecordedRequest[] = [];
  const serve = async (request: IncomingMessage, response: ServerResponse) => {
    const record = await recorded(request);
    requests.push(record);
    await answer(record, response);
  };
  const server = createServer((request, response) => {
    serve(request, response).catch((error: unknown) => {
      if (response.headersSent) response.destroy();
      else answerJson(response, { error: { message: String(error) } }, 500);
    });
  });
  const port = await listenOnLoopback(server);
  const unplug = async () => {
    await closeServer(server);
    return async () => {
      await listenOnLoopback(server, { port });
    };
  };
  return { url: `http://127.0.0.1:${port}`, requests, unplug, close: () => closeServer(server) };
}

async function recorded(request: IncomingMessage): Promise<RecordedRequest> {
  const bytes = await readBody(request, 2 ** 28);
  let body: unknown;
  try {
    body = JSON.parse(bytes.toString());
  } catch {
    // Bytes of a file, or nothing.
  }
  const headers = request.headers as Record<string, string>;
  return { method: request.method!, path: request.url!, headers, body, bytes };
}

export function answerJson(response: ServerResponse, value: unknown, status = 200): void {
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(value));
}
