import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { toolTransportCatalog } from "@zundra/gateway/tools/catalog";
import type { ToolCallResult } from "@zundra/protocol/tool-results";
import { isRecord } from "@zundra/protocol/values";
import { readBody } from "@zundra/system/request-body";
import { noMail, type PeerMail } from "../../contracts/peer-mail.ts";
import { cancelled, failure } from "../tool-answers.ts";
import { type CallOrder, isFreeRequestId, largestRequest } from "../tool-requests.ts";
import type { Lease } from "./lease.ts";

export interface ToolServerOptions {
  /** The lease that a token opens, as long as its turn lasts. */
  leaseFor: (token: string) => Lease | undefined;
  run: (order: CallOrder) => Promise<ToolCallResult>;
  /** Takes what other chats wrote to the lease's. */
  takeMail: (lease: Lease) => Promise<PeerMail>;
}

const bearer = /^Bearer ([\w-]{43})$/;

interface Answer {
  status: number;
  body: object;
  /** Went out with the answer, if that arrives. */
  mail?: PeerMail;
}

const refusal = (status: number, message: string): Answer => ({ status, body: failure(message) });

/** Serves the tools to the bridges that agents start. Nothing answers without the token of a running turn. */
export function createToolServer(options: ToolServerOptions): Server {
  return createServer((request, response) => void serve(request, response, options));
}

async function serve(
  request: IncomingMessage,
  response: ServerResponse,
  options: ToolServerOptions,
): Promise<void> {
  const failed = refusal(500, "The private media service could not process this request.");
  const answer = await answerTo(request, response, options).catch(() => failed);
  const { status, body, mail = noMail } = answer;
  // Nobody reads an answer before all of the question is taken.
  request.resume();
  response.once("close", () => {
    if (!response.writableFinished) mail.putBack();
  });
  if (response.closed) mail.putBack();
  writeJson(response, status, mail.text ? { ...body, mail: mail.text } : body);
}

async function answerTo(
  request: IncomingMessage,
  response: ServerResponse,
  options: ToolServerOptions,
): Promise<Answer> {
  const token = bearer.exec(request.headers.authorization ?? "")?.[1];
  const lease = token === undefined ? undefined : options.leaseFor(token);
  if (!lease) return refusal(401, "This media turn is unavailable or has ended.");
  if (request.method === "GET" && request.url === "/tools") {
    return { status: 200, body: { tools: toolTransportCatalog(lease.catalog) } };
  }
  if (request.method !== "POST" || request.url !== "/call") {
    return refusal(404, "Unknown media bridge operation.");
  }
  const order = await readOrder(request);
  if (!order) return refusal(400, "Invalid media tool request.");
  if (!lease.isActive) return refusal(401, "This media turn has ended.");
  if (!isOwner(order, lease)) return refusal(401, "This request does not own the media turn.");
  const { name, arguments: args, requestId, nativeRead } = order;
  if (!isFreeRequestId(lease, requestId)) {
    return refusal(400, "A unique media request identifier is required.");
  }

  const caller = new AbortController();
  response.once("close", () => caller.abort(cancelled()));
  const result = await options.run({
    lease,
    name: String(name),
    args,
    requestId,
    signal: caller.signal,
    entry: nativeRead === true ? "native" : "mcp",
  });
  // Mail leaves its box only for somebody who is still there to read it.
  const isGone = caller.signal.aborted || !lease.isActive;
  return { status: 200, body: result, ...(!isGone && { mail: await options.takeMail(lease) }) };
}

type Order = Record<string, unknown>;

async function readOrder(request: IncomingMessage): Promise<Order | undefined> {
  try {
    const body = await readBody(request, largestRequest);
    const text = new TextDecoder("utf-8", { fatal: true }).decode(body);
    const order: unknown = JSON.parse(text);
    return isRecord(order) ? order : undefined;
  } catch {
    return undefined;
  }
}

/** A call that names whose it is must be right; the program's own reader must say it. */
function isOwner({ name, owner, nativeRead }: Order, lease: Lease): boolean {
  if (nativeRead !== true && owner === undefined) return true;
  const { chatId, turnId } = isRecord(owner) ? owner : {};
  const isSame = chatId === lease.owner.chatId && turnId === lease.owner.turnId;
  return isSame && (nativeRead !== true || name === "read_url");
}

function writeJson(response: ServerResponse, status: number, body: object): void {
  if (response.closed || response.writableEnded) return;
  response.writeHead(status, { "content-type": "application/json", "cache-control": "no-store" });
  response.end(JSON.stringify(body));
}
