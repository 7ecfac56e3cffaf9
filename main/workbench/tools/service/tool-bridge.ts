import { randomUUID } from "node:crypto";
import { type IncomingMessage, request } from "node:http";
import { json } from "node:stream/consumers";
import { longestAnswer } from "@zundra/gateway/tools/answer-length";
import { isRecord } from "@zundra/protocol/values";
import type { ToolCallResult } from "@zundra/protocol/tool-results";
import { contentForAgent, prepareToolResponse } from "../model-results.ts";
import { failure } from "../tool-answers.ts";
import {
  endpointVariable,
  scrubMediaChildEnvironment,
  tokenVariable,
} from "./bridge-environment.ts";

/**
 * The program that agents start to reach the tools of their turn. It speaks the Model Context Protocol on its standard
 * streams and passes calls on to the tool service. The turn's token is all that it knows.
 */

/** Newest first. */
const versions = ["2025-11-25", "2025-06-18", "2025-03-26", "2024-11-05"] as const;
/** Since this one, answers may have a record beside their texts. */
const firstWithRecords = "2025-06-18";
/** Bytes. */
const longestLine = 1_048_576;
/** Characters. Over a longer line Claude Code closes the connection, and its agent has no tools any more. */
const longestMessage = 14_500_000;
const tooLong = failure("The answer is too long to be passed on. Ask for less at once.");

type Id = string | number;
type Fields = Record<string, unknown>;

class RpcError extends Error {
  readonly code: number;

  constructor(code: number, message: string) {
    super(message);
    this.code = code;
  }
}

class CancelledCall extends Error {}

class Bridge {
  readonly #endpoint: URL;
  readonly #token: string;
  readonly #running = new Map<string, AbortController>();
  #isInitialized = false;
  #version: string = versions[0];
  #readsRecords = true;

  constructor(endpoint: URL, token: string) {
    this.#endpoint = endpoint;
    this.#token = token;
  }

  /** Without a line there was one, but too long to be read. */
  async hear(line: string | undefined): Promise<void> {
    let id: Id | null = null;
    try {
      const message = readMessage(line ?? "");
      if (message.method === "notifications/cancelled") this.#cancel(message.params);
      if (message.id === undefined || message.id === null) return;
      id = readId(message.id);
      this.#send({ id, result: await this.#answer(id, message) });
    } catch (error) {
      // Who has cancelled a call wants to hear nothing more of it.
      if (error instanceof CancelledCall) return;
      const { code, message } =
        error instanceof RpcError
          ? error
          : new RpcError(-32000, "The private media service is unavailable.");
      this.#send({ id, error: { code, message } });
    }
  }

  stop(): void {
    for (const call of this.#running.values()) call.abort();
  }

  async #answer(id: Id, { method, params }: Fields): Promise<unknown> {
    const given = isRecord(params) ? params : {};
    if (method === "initialize") return this.#initialize(given);
    if (method === "ping") return {};
    if (!this.#isInitialized) {
      throw new RpcError(-32000, "Initialize the private media connection first.");
    }
    if (method !== "tools/list" && method !== "tools/call") {
      throw new RpcError(-32601, "Method not found.");
    }
    const key = String(id);
    if (this.#running.has(key)) {
      throw new RpcError(-32600, "Request identifier is already active.");
    }
    const call = new AbortController();
    this.#running.set(key, call);
    try {
      if (method === "tools/list") return await this.#ask("tools", call.signal);
      const { name, arguments: args = {} } = given;
      const body = { requestId: randomUUID(), name, arguments: args };
      const result = (await this.#ask("call", call.signal, body)) as ToolCallResult;
      return this.#forAgent(String(name), result);
    } catch (error) {
      throw call.signal.aborted ? new CancelledCall() : error;
    } finally {
      this.#running.delete(key);
    }
  }

  #forAgent(tool: string, result: ToolCallResult): ToolCallResult {
    const { structuredContent, content, isError } = prepareToolResponse(tool, result);
    return {
      content: contentForAgent(content, result),
      ...(isError !== undefined && { isError }),
      ...(this.#readsRecords && isShort(structuredContent) && { structuredContent }),
    };
  }

  #initialize({ protocolVersion, clientInfo }: Fields): Fields {
    const asked = versions.find((version) => version === protocolVersion);
    this.#version = asked ?? versions[0];
    this.#isInitialized = true;
    // Claude Code shows its model nothing else of an answer that has a record.
    const isClaude = isRecord(clientInfo) && clientInfo.name === "claude-code";
    this.#readsRecords = this.#version >= firstWithRecords && !isClaude;
    return {
      protocolVersion: this.#version,
      capabilities: { tools: {} },
      serverInfo: { name: "Zundra tools", version: "1" },
    };
  }

  async #ask(operation: string, signal: AbortSignal, body?: Fields): Promise<unknown> {
    const response = await this.#open(operation, signal, body);
    if (response.statusCode !== 200) {
      response.destroy();
      throw new RpcError(-32001, "The owning media turn has ended or is unavailable.");
    }
    return json(response);
  }

  /** Not with `fetch`, which gives up after five minutes: an agent may wait an hour for other chats. */
  #open(operation: string, signal: AbortSignal, body?: Fields): Promise<IncomingMessage> {
    const headers = {
      authorization: `Bearer ${this.#token}`,
      "content-type": "application/json",
    };
    return new Promise((resolve, reject) => {
      const options = { method: body ? "POST" : "GET", headers, signal, agent: false };
      request(new URL(operation, this.#endpoint), options, resolve)
        .on("error", reject)
        .end(body && JSON.stringify(body));
    });
  }

  #cancel(params: unknown): void {
    if (isRecord(params)) this.#running.get(String(params.requestId))?.abort();
  }

  #send(message: Fields): void {
    const line = JSON.stringify({ jsonrpc: "2.0", ...message });
    if (line.length > longestMessage) this.#send({ id: message.id, result: tooLong });
    else if (process.stdout.writable) process.stdout.write(`${line}\n`);
  }
}

/** Agents that read records show their models nothing else, and cut what is long. The texts are cut well. */
const isShort = (record: Fields | undefined) =>
  record !== undefined && Buffer.byteLength(JSON.stringify(record)) <= longestAnswer;

function readMessage(line: string): Fields {
  let message: unknown;
  try {
    message = JSON.parse(line);
  } catch {
    throw new RpcError(-32700, "Invalid JSON-RPC request.");
  }
  const isValid =
    isRecord(message) && message.jsonrpc === "2.0" && typeof message.method === "string";
  if (!isValid) throw new RpcError(-32600, "Invalid JSON-RPC message.");
  return message as Fields;
}

function readId(id: unknown): Id {
  if (typeof id === "string" || typeof id === "number") return id;
  throw new RpcError(-32600, "Invalid request identifier.");
}

/** Cuts its input into lines. One that is too long is told as nothing, and the next are read on. */
class BoundedLines {
  #pieces: Buffer[] = [];
  #length = 0;

  *split(chunk: Buffer): Generator<string | undefined, void> {
    for (let start = 0; ;) {
      const end = chunk.indexOf("\n", start);
      this.#hold(chunk.subarray(start, end === -1 ? undefined : end));
      if (end === -1) return;
      yield this.#length > longestLine ? undefined : Buffer.concat(this.#pieces).toString();
      this.#pieces = [];
      this.#length = 0;
      start = end + 1;
    }
  }

  #hold(piece: Buffer): void {
    this.#length += piece.length;
    if (this.#length > longestLine) this.#pieces = [];
    else this.#pieces.push(piece);
  }
}

/** The service's address: this computer and nothing else. */
function endpointFrom(address: string): URL | undefined {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  const isOurs =
    url?.protocol === "http:" &&
    url.hostname === "127.0.0.1" &&
    url.pathname === "/" &&
    !url.search;
  return isOurs ? url : undefined;
}

function start(): void {
  const { [endpointVariable]: address = "", [tokenVariable]: token = "" } = process.env;
  scrubMediaChildEnvironment();
  const endpoint = endpointFrom(address);
  if (!endpoint || !/^[\w-]{43}$/.test(token)) {
    process.exitCode = 1;
    return;
  }
  const bridge = new Bridge(endpoint, token);
  const end = () => {
    bridge.stop();
    process.stdin.destroy();
  };
  const lines = new BoundedLines();
  process.stdin.on("data", (chunk: Buffer) => {
    for (const line of lines.split(chunk)) if (line !== "") void bridge.hear(line);
  });
  process.stdin.on("end", end);
  process.stdout.on("error", end);
  for (const signal of ["SIGTERM", "SIGINT"] as const) process.on(signal, end);
  // Nothing is written where an agent might show it: what went wrong may hold private things.
  process.on("uncaughtException", () => {
    process.exitCode = 1;
    end();
  });
}

start();
