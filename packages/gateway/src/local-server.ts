import { createHash, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";

export interface LocalServerOptions {
  /** What callers must show. */
  token: string;
  answer: (request: IncomingMessage, response: ServerResponse) => Promise<void>;
}

/**
 * A server for programs on this computer, not yet listening. It hears no web page, not even one that
 * has made a name of its own lead here.
 */
export function createLocalServer({ token, answer }: LocalServerOptions): Server {
  const serve = async (request: IncomingMessage, response: ServerResponse) => {
    const refusal = refusalOf(request, token);
    if (!refusal) return answer(request, response);
    const [status, message] = refusal;
    request.resume();
    response.writeHead(status, { "content-type": "application/json", connection: "close" });
    return void response.end(JSON.stringify({ error: { message } }));
  };
  return createServer((request, response) => {
    serve(request, response).catch(() => response.destroy());
  });
}

function refusalOf(
  { headers, socket }: IncomingMessage,
  token: string | undefined,
): [number, string] | undefined {
  const { origin, host = "", "sec-fetch-site": site } = headers;
  if (origin !== undefined || (site !== undefined && site !== "none")) {
    return [403, "Web pages can't use this gateway."];
  }
  const [, name, named] = /^(.*?)(?::(\d+))?$/.exec(host)!;
  if (
    !["127.0.0.1", "localhost", "[::1]"].includes(name!) ||
    Number(named ?? 80) !== socket.localPort
  ) {
    return [403, "This gateway has another address."];
  }
  if (token !== undefined && !isToken(shownToken(headers), token)) {
    return [401, "This gateway needs its token."];
  }
  return undefined;
}

/** Agents show their key in one of two headers. */
function shownToken({ authorization, "x-api-key": key }: IncomingMessage["headers"]): string {
  return /^Bearer (.*)$/i.exec(authorization ?? "")?.[1] ?? (typeof key === "string" ? key : "");
}

const digest = (text: string) => createHash("sha256").update(text).digest();

/** Takes as long for a token that begins right as for any other; an empty one opens nothing. */
function isToken(shown: string, token: string): boolean {
  return token !== "" && timingSafeEqual(digest(shown), digest(token));
}
