import { randomBytes, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import { readToolResponse, type ToolProgress } from "@zundra/gateway/tool-progress";
import type { BridgeDesktopTurnStart } from "@zundra/protocol/bridge";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { readBody } from "@zundra/system/request-body";
import { isTurnGrant, type TurnGrant } from "../../cloud/turn-grants.ts";
import { BridgeError } from "../context.ts";
import { type MediaOwner, TurnMedia } from "./turn-media.ts";

const MiB = 1024 * 1024;
const longestQuestion = 64 * MiB;
const longestBody = 90 * MiB;
const longestPacked = 30 * MiB;
const longestAnswer = 64 * MiB;

const pack = promisify(gzip);

interface BoundTurn {
  grant: TurnGrant;
  signal: AbortSignal;
}

export interface ToolOrder {
  owner: MediaOwner;
  name: string;
  args: Record<string, unknown>;
  requestId: string;
  signal: AbortSignal;
  onProgress: (progress: ToolProgress) => void;
}

/**
 * Has the cloud answer for the model, and for tools that work there, while one of its turns runs on this computer.
 * Agents reach it like the Gemini API, with a token that is of use nowhere else: the service's own never leaves here.
 */
export class DesktopTurnProxy {
  /** In place of a key for the Gemini API. */
  readonly token = randomBytes(32).toString("base64url");
  readonly #origin: string;
  readonly #media: TurnMedia;
  #server: Server | undefined;
  #turn: BoundTurn | undefined;

  /** `root` holds what tools make; `origin` is the workspace service's. */
  constructor(root: string, origin: string) {
    this.#origin = origin;
    this.#media = new TurnMedia(root);
  }

  async start(): Promise<void> {
    if (this.#server) return;
    const server = createServer((request, response) => void this.#serve(request, response));
    await listenOnLoopback(server);
    this.#server = server;
  }

  get baseUrl(): string {
    const address = this.#server?.address() as AddressInfo | null | undefined;
    if (!address) throw new BridgeError("desktop_proxy_offline");
    return `http://127.0.0.1:${address.port}`;
  }

  /** Works for this turn until `unbind`, and no longer than `signal` lets it. Its agent works in `folder`. */
  bind(
    { proxy }: Pick<BridgeDesktopTurnStart, "proxy">,
    folder: string,
    signal: AbortSignal,
  ): void {
    if (!isTurnGrant("turn", proxy, this.#origin)) {
      throw new BridgeError("invalid_desktop_turn_grant");
    }
    if (this.#turn) throw new BridgeError("desktop_turn_busy");
    this.#turn = { grant: proxy, signal };
    this.#media.folder = folder;
  }

  async unbind(): Promise<void> {
    this.#turn = undefined;
    await this.#media.forget();
  }

  /** Has the cloud do what a tool is asked for. Files of this computer that it needs are read from there. */
  async tool({ owner, name, args, requestId: id, signal, onProgress }: ToolOrder) {
    const files = await this.#media.offer(args, owner, signal);
    const given = files ? { ...args, _inlineFiles: files } : args;
    const order = { operation: "tool", id, name, arguments: given };
    const response = await this.#ask(order, signal);
    if (!response.ok) {
      await response.body?.cancel();
      throw new BridgeError(`desktop_tool_http_${response.status}`);
    }
    const result = await readToolResponse(response, longestAnswer, onProgress);
    return this.#media.keep(result, owner);
  }

  /** A piece of a file that a tool was given in this turn. */
  readonly read = async (ref: string, range: object): Promise<unknown> => {
    if (!this.#turn) throw new BridgeError("scope");
    return this.#media.read(ref, range);
  };

  async close(): Promise<void> {
    await this.unbind();
    const server = this.#server;
    this.#server = undefined;
    if (server) await closeServer(server);
  }

  async #ask(order: object, signal: AbortSignal): Promise<Response> {
    const turn = this.#turn;
    if (!turn) throw new BridgeError("inactive_desktop_turn");
    const ended = AbortSignal.any([turn.signal, signal]);
    ended.throwIfAborted();
    const text = JSON.stringify(order);
    const packed = Buffer.byteLength(text) > longestBody ? undefined : await pack(text);
    if (!packed || packed.length > longestPacked)
      throw new BridgeError("desktop_request_too_large");
    const { url, token } = turn.grant;
    return fetch(url, {
      method: "POST",
      redirect: "error",
      headers: {
        Authorization: `Bearer ${token}`,
        "Content-Type": "application/json",
        "Content-Encoding": "gzip",
      },
      body: packed,
      signal: ended,
    });
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const left = new AbortController();
    response.once("close", () => left.abort());
    try {
      await this.#passOn(request, response, left.signal);
    } catch {
      // Whoever asks hears no reasons: it may be any program on this computer.
      if (response.headersSent) {
        response.destroy();
        return;
      }
      request.resume();
      response.writeHead(502, { "Content-Type": "application/json" });
      response.end(JSON.stringify({ error: { code: "desktop_turn_proxy_failed" } }));
    }
  }

  async #passOn(request: IncomingMessage, response: ServerResponse, left: AbortSignal) {
    const turn = this.#turn;
    const url = new URL(request.url ?? "/", "http://proxy");
    const { authorization = "", "x-goog-api-key": key = url.searchParams.get("key") } =
      request.headers;
    const shown = String(key ?? authorization.replace(/^Bearer /, ""));
    if (!turn || !isSame(shown, this.token)) throw new BridgeError("inactive_desktop_turn");
    url.searchParams.delete("key");
    const body = await readBody(request, longestQuestion);
    const { method } = request;
    const path = url.pathname + url.search;
    const input = { path, method, body: body.toString("base64") };
    const answer = await this.#ask(
      { operation: "model", input },
      AbortSignal.any([turn.signal, left]),
    );
    response.writeHead(answer.status, {
      "Content-Type": answer.headers.get("content-type") ?? "application/json",
      "Cache-Control": "no-store",
    });
    for await (const part of answer.body ?? []) {
      if (!response.write(part)) await once(response, "drain", { signal: left });
    }
    response.end();
  }
}

function isSame(shown: string, token: string): boolean {
  const [one, other] = [Buffer.from(shown), Buffer.from(token)];
  return one.length === other.length && timingSafeEqual(one, other);
}
