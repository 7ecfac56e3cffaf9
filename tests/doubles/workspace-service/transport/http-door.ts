import { createHash } from "node:crypto";
import type { IncomingMessage, RequestListener, ServerResponse } from "node:http";
import { gunzipSync } from "node:zlib";
import { BodyTooLargeError, readBody } from "@zundra/system/request-body";
import type { Account } from "../accounts/account.ts";
import type { Grant } from "../internal/grants.ts";
import type { Luck } from "./luck.ts";
import { readStrictly } from "./read-strictly.ts";
import { Refusal, refusalFrom, WrongRequest } from "./refusal.ts";
import type { Call, Route } from "./route.ts";
import type { ServiceTime } from "./service-time.ts";
import { PassedOn } from "./passed-on.ts";
import { StreamedAnswer } from "./streamed-answer.ts";

/** Something that came in and was in order. */
export interface Heard {
  /** A route as the tables write it, or the type of a message. */
  place: string;
  path: string;
  uid: string;
  body: unknown;
}

export interface DoorOptions {
  routes: readonly Route[];
  luck: Luck;
  time: ServiceTime;
  /** Whose token this is; fails where it is nobody's. */
  identify: (token: string) => Promise<Account>;
  /** For those who needn't say who they are. */
  anybody: Account;
  findGrant: (token: string) => Grant | undefined;
  /** Bodies aren't compared with their forms. */
  isTrusting: boolean;
  record: (heard: Heard) => void;
  /** Somebody broke a rule, or the double did. */
  complain: (text: string) => void;
}

const MiB = 1024 * 1024;

/** Takes the requests: who asks, whether they may ask this, and what happens to question and answer. */
export function httpDoor(options: DoorOptions): RequestListener {
  return (request, response) => {
    response.setHeader("Date", new Date(options.time.now()).toUTCString());
    answer(request, response, options).catch((error: unknown) => {
      const [status, code] = refusalOf(error);
      const place = `${request.method} ${request.url}`;
      if (!(error instanceof Refusal)) options.complain(`${place}: ${text(error)}`);
      send(response, status, JSON.stringify({ error: { code } }));
    });
  };
}

async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  options: DoorOptions,
): Promise<void> {
  const { luck, time, routes } = options;
  const { route, ids, query } = findRoute(request, routes);
  const struck = luck.draw("request", route.line);
  if (struck?.name === "lineCut") {
    request.socket.destroy();
    return;
  }
  if (struck) throw refusalFrom(struck.name === "refuses" ? struck.value : "503 away");
  const { account, chat, token } = await identify(request, route, options);
  const body = await bodyOf(request, route, options);
  options.record({ place: route.line, path: request.url!, uid: account.uid, body });
  const result = await once(request, route, { account, chat, token, ids, query, body });

  await luck.pass(route.line);
  const spoilt = luck.draw("answer", route.line);
  if (spoilt?.name === "slow") await pause(time, Number(spoilt.value ?? 60_000));
  if (spoilt?.name === "answerLost") request.socket.destroy();
  else if (spoilt?.name === "nonsense") {
    send(response, 200, String(spoilt.value ?? "<html>Welcome</html>"), "text/html");
  } else if (result instanceof StreamedAnswer && request.headers.accept === "text/event-stream") {
    send(response, 200, result.text, "text/event-stream");
  } else if (result instanceof PassedOn) result.send(response);
  else if (result === undefined) response.writeHead(204).end();
  else send(response, 200, luck.tell(route.line, JSON.stringify(result), account.uid));
}

function findRoute(request: IncomingMessage, routes: readonly Route[]) {
  const { pathname, searchParams } = new URL(request.url!, "http://service");
  const mine = routes.filter(({ method }) => method === request.method);
  for (const route of mine) {
    const found = route.path.exec(pathname);
    if (!found) continue;
    const query = Object.fromEntries(searchParams);
    const strange = Object.keys(query).find((name) => !route.query?.includes(name));
    if (strange) throw new WrongRequest(`the query knows no "${strange}"`);
    return { route, ids: { ...found.groups }, query };
  }
  throw new WrongRequest("the service has no such request");
}

async function identify(
  request: IncomingMessage,
  { open, grant }: Route,
  options: DoorOptions,
): Promise<Pick<Call, "account" | "chat" | "token">> {
  if (request.headers.origin) throw new WrongRequest("pages reach the service through the program");
  const [, token = ""] = /^Bearer (\S+)$/.exec(request.headers.authorization ?? "") ?? [];
  if (grant) {
    const found = options.findGrant(token);
    if (found?.kind !== grant) throw new Refusal(401, "unauthenticated");
    return { ...found, token };
  }
  if (!token && open) return { account: options.anybody, token };
  const account = token && (await options.identify(token).catch(() => undefined));
  if (!account) throw new Refusal(401, "unauthenticated");
  return { account, token };
}

async function bodyOf(
  request: IncomingMessage,
  { body: form, limit = 32, unpackedLimit }: Route,
  { isTrusting }: DoorOptions,
) {
  const { "content-type": type = "", "content-encoding": packing } = request.headers;
  const sent = await readBody(request, limit * MiB).catch((error: unknown) => {
    throw error instanceof BodyTooLargeError ? new Refusal(413, "request_too_large") : error;
  });
  if (packing !== (unpackedLimit ? "gzip" : undefined)) {
    throw new WrongRequest(`the body can't come as ${packing ?? "it is"}`);
  }
  const bytes = unpackedLimit ? unpack(sent, unpackedLimit * MiB) : sent;
  if (!form) {
    if (bytes.length > 0) throw new WrongRequest("this request has no body");
    return undefined;
  }
  if (bytes.length === 0) return readStrictly(form, undefined);
  if (!/^application\/json(?:;|$)/.test(type)) {
    throw new WrongRequest("the body doesn't say that it is JSON");
  }
  try {
    const given: unknown = JSON.parse(bytes.toString());
    return isTrusting ? given : readStrictly(form, given);
  } catch (error) {
    throw error instanceof SyntaxError ? new WrongRequest("the body is no JSON") : error;
  }
}

function unpack(sent: Buffer, maxOutputLength: number): Buffer {
  try {
    return gunzipSync(sent, { maxOutputLength });
  } catch (error) {
    const isTooLarge = (error as NodeJS.ErrnoException).code === "ERR_BUFFER_TOO_LARGE";
    throw isTooLarge ? new Refusal(413, "request_too_large") : new WrongRequest(String(error));
  }
}

/** What has a key is done once; whoever asks again gets the first answer. */
async function once(request: IncomingMessage, route: Route, call: Call): Promise<unknown> {
  const { key: rule, same = (body) => body } = route;
  const key = request.headers["idempotency-key"]?.toString();
  if (key !== undefined && !/^[\w-]{1,192}$/.test(key)) {
    throw new WrongRequest("an idempotency key has 1 to 192 letters, digits, _ and -");
  }
  const expected = rule === "any" ? (key ?? "any") : rule?.(call);
  if (expected && key !== expected) {
    throw new WrongRequest(`the idempotency key has to be "${expected}"`);
  }
  if (key === undefined) return route.answer(call);
  const { used } = call.account;
  const place = `${request.method} ${request.url} ${key}`;
  const content = createHash("sha256")
    .update(JSON.stringify(same(call.body) ?? null))
    .digest("hex");
  const known = used.get(place);
  if (known && known.content !== content) throw new Refusal(409, "idempotency_key_reused");
  if (known) return known.answer;
  const answer = route.answer(call);
  used.set(place, { content, answer });
  // Refusals are never kept.
  await Promise.resolve(answer).catch(() => used.delete(place));
  return answer;
}

function refusalOf(error: unknown): [status: number, code: string] {
  if (error instanceof Refusal) return [error.status, error.code];
  if (error instanceof WrongRequest) return [error.status, "invalid_request"];
  return [500, "internal"];
}

const text = (error: unknown) =>
  error instanceof WrongRequest ? error.message : String((error as Error).stack ?? error);

const pause = (time: ServiceTime, delayMs: number) =>
  new Promise<void>((resolve) => void time.after(delayMs, resolve));

function send(
  response: ServerResponse,
  status: number,
  body: string,
  type = "application/json",
): void {
  response.writeHead(status, { "Content-Type": type }).end(body);
}
