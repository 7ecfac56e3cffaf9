import { type ClientRequest, type IncomingMessage, request as openRequest } from "node:http";
import { isRecord } from "@zundra/protocol/values";
import { readBody } from "@zundra/system/request-body";

type Fields = Record<string, unknown>;

/** The engine's service has refused, or failed. What it says of that may hold parts of the conversation. */
export class ZundraServiceError extends Error {
  override name = "ZundraServiceError";
  readonly httpStatus: number;
  readonly code: "service-failed" | "unsupported-stream" | "service-stream-failed";
  readonly serviceMethod: string | undefined;

  constructor(
    httpStatus: number,
    code: ZundraServiceError["code"] = "service-failed",
    serviceMethod?: string,
  ) {
    super("Zundra's service could not complete this request.");
    this.httpStatus = httpStatus;
    this.code = code;
    this.serviceMethod = serviceMethod;
  }
}

export interface ServiceCall {
  port: number;
  method: string;
  params: object;
  signal: AbortSignal;
}

/** In bytes. */
const largestRequest = 48 * 1024 * 1024;
const largestReply = 2 * 1024 * 1024;
const largestMessage = 4 * 1024 * 1024;
const streamStartMs = 10_000;

const texts = {
  tooLarge: "Zundra's service request is too large.",
  unreachable: "Zundra could not reach its service.",
  unreadable: "Zundra could not read its service response.",
  silent: "Zundra's streaming service did not respond.",
  eventTooLarge: "Zundra's streaming event exceeded its limit.",
  unsupported: "Zundra received an unsupported service event.",
  invalid: "Zundra received an invalid service event.",
  cut: "Zundra's streaming stream ended before completion.",
};

interface Sending extends Pick<ServiceCall, "port" | "method" | "signal"> {
  body: Buffer;
  headers: Record<string, string>;
}

function send({ port, method, signal, body, headers }: Sending): ClientRequest {
  const call = openRequest({
    host: "127.0.0.1",
    port,
    method: "POST",
    path: `/exa.language_server_pb.LanguageServerService/${method}`,
    // A connection of its own: each belongs to a process that was looked at.
    agent: false,
    signal,
    headers: { ...headers, "connect-protocol-version": "1", "content-length": body.length },
  });
  return call.end(body);
}

function answerOf(call: ClientRequest): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    call.on("response", resolve).on("error", reject);
  });
}

function parsed(bytes: Buffer): Fields | undefined {
  try {
    const value: unknown = JSON.parse(bytes.toString());
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** Asks the service once. */
export async function callService(
  { port, method, params, signal }: ServiceCall,
  timeoutMs: number,
): Promise<Fields> {
  const body = Buffer.from(JSON.stringify(params));
  if (body.length > largestRequest) throw new Error(texts.tooLarge);
  const call = send({
    port,
    method,
    signal,
    body,
    headers: { "content-type": "application/json" },
  });
  call.setTimeout(timeoutMs, () => call.destroy(new Error(texts.unreachable)));
  let answer: IncomingMessage;
  try {
    answer = await answerOf(call);
  } catch (error) {
    throw new Error(texts.unreachable, { cause: error });
  }
  let reply: Buffer;
  try {
    reply = await readBody(answer, largestReply);
  } catch (error) {
    call.destroy();
    throw new Error(texts.unreadable, { cause: error });
  }
  const { statusCode = 0 } = answer;
  if (statusCode !== 200) throw new ZundraServiceError(statusCode, "service-failed", method);
  const value = parsed(reply);
  if (!value) throw new ZundraServiceError(statusCode, "service-failed", method);
  return value;
}

const flags = { message: 0, end: 2 };
const headLength = 5;

function envelope(params: object): Buffer {
  const json = Buffer.from(JSON.stringify(params));
  const head = Buffer.alloc(headLength);
  head.writeUInt32BE(json.length, 1);
  return Buffer.concat([head, json]);
}

/** Hears what the service tells from now on. Settles when the service ends the stream by itself. */
export async function listenToService(
  { port, method, params, signal }: ServiceCall,
  receive: (message: Fields) => void,
): Promise<void> {
  const headers = {
    "content-type": "application/connect+json",
    "connect-accept-encoding": "identity",
  };
  const call = send({ port, method, signal, body: envelope(params), headers });
  call.setTimeout(streamStartMs, () => call.destroy(new Error(texts.silent)));
  const answer = await answerOf(call);
  // From now on it may have nothing to tell for hours.
  call.setTimeout(0);
  try {
    const { statusCode = 0, headers: given } = answer;
    const isStream = given["content-type"]?.startsWith("application/connect+json");
    if (statusCode !== 200 || !isStream) {
      throw new ZundraServiceError(statusCode, "unsupported-stream");
    }
    await readEnvelopes(answer, receive);
  } finally {
    call.destroy();
  }
}

async function readEnvelopes(
  answer: AsyncIterable<unknown>,
  receive: (message: Fields) => void,
): Promise<void> {
  let pieces: Buffer[] = [];
  let length = 0;
  /** Until so many bytes are there, nothing can be read. */
  let needed = headLength;
  let hasEnded = false;
  for await (const chunk of answer) {
    pieces.push(chunk as Buffer);
    length += (chunk as Buffer).length;
    if (length < needed) continue;
    let held = Buffer.concat(pieces);
    needed = headLength;
    while (held.length >= headLength) {
      const [flag] = held;
      const end = headLength + held.readUInt32BE(1);
      if (flag !== flags.message && flag !== flags.end) throw new Error(texts.unsupported);
      if (end > largestMessage + headLength) throw new Error(texts.eventTooLarge);
      if (held.length < end) {
        needed = end;
        break;
      }
      const message = parsed(held.subarray(headLength, end));
      if (!message) throw new Error(texts.invalid);
      held = held.subarray(end);
      if (flag === flags.message) receive(message);
      else if (message.error) throw new ZundraServiceError(502, "service-stream-failed");
      else hasEnded = true;
    }
    pieces = [held];
    length = held.length;
  }
  if (!hasEnded || length > 0) throw new Error(texts.cut);
}
