import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { isRecord } from "@zundra/protocol/values";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { readBody } from "@zundra/system/request-body";
import { matchesLoopbackToken } from "../../../platform/desktop-platform.ts";

type Fields = Record<string, unknown>;

export interface InferenceServerOptions {
  token: string;
  tools: () => readonly object[];
  /** Settles when the agent has carried out the call. */
  call: (name: unknown, args: unknown) => Promise<object>;
}

const largestRequest = 8 * 1024 * 1024;
const serverInfo = { name: "zundra_inference", version: "1" };

/** Offers the engine the tools of the agent that thinks on it, and nothing to anybody else. */
export class InferenceServer {
  readonly #options: InferenceServerOptions;
  readonly #server: Server;

  constructor(options: InferenceServerOptions) {
    this.#options = options;
    this.#server = createServer((request, response) => void this.#hear(request, response));
    // An agent may work on one call for hours.
    this.#server.requestTimeout = 0;
  }

  /** Gives its address. */
  async listen(): Promise<string> {
    return `http://127.0.0.1:${await listenOnLoopback(this.#server)}`;
  }

  close(): Promise<void> {
    return closeServer(this.#server);
  }

  async #hear(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.on("error", () => undefined);
    const supplied = /^Bearer (.+)$/.exec(request.headers.authorization ?? "")?.[1] ?? "";
    const isOurs = matchesLoopbackToken(supplied, this.#options.token);
    if (!isOurs || request.headers.origin !== undefined) {
      request.resume();
      response.writeHead(403).end();
      return;
    }
    try {
      if (request.method === "GET" && request.url === "/tools") {
        send(response, 200, { tools: this.#options.tools() });
        return;
      }
      const body: unknown = JSON.parse((await readBody(request, largestRequest)).toString());
      await this.#answer(request, response, isRecord(body) ? body : {});
    } catch {
      request.resume();
      const error = { code: -32603, message: "Native tool handover failed." };
      send(response, 502, { jsonrpc: "2.0", id: null, error });
    }
  }

  async #answer(request: IncomingMessage, response: ServerResponse, body: Fields): Promise<void> {
    const { call } = this.#options;
    if (request.method === "POST" && request.url === "/call") {
      send(response, 200, await call(body.name, body.arguments));
      return;
    }
    const { method, id = null, params } = body;
    if (typeof method === "string" && method.startsWith("notifications/")) {
      response.writeHead(202).end();
      return;
    }
    const result = await this.#result(method, isRecord(params) ? params : {});
    if (result) send(response, 200, { jsonrpc: "2.0", id, result });
    else response.writeHead(400).end();
  }

  async #result(method: unknown, { name, arguments: args }: Fields): Promise<object | undefined> {
    const { tools, call } = this.#options;
    switch (method) {
      case "initialize":
        return { protocolVersion: "2025-03-26", capabilities: { tools: {} }, serverInfo };
      case "ping":
        return {};
      case "tools/list":
        return { tools: tools() };
      case "tools/call":
        return call(name, args);
      default:
        return undefined;
    }
  }
}

/** Whoever has hung up gets nothing. */
function send(response: ServerResponse, status: number, body: object): void {
  if (response.closed || response.writableEnded) return;
  const headers = { "content-type": "application/json", "cache-control": "no-store" };
  response.writeHead(status, headers).end(JSON.stringify(body));
}
