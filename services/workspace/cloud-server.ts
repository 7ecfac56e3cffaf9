import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { EntitlementSummary } from "@zundra/protocol/entitlements";
import { relay, relayedPath } from "./gemini-relay.ts";

export interface CloudServerOptions {
  /** The key for the Gemini API, as it is at the moment. */
  readKey: () => string | null;
  /** Gives whom an account's token belongs to, or fails. */
  verifyIdToken: (token: string) => Promise<{ uid: string }>;
  entitlements: { ensureUser(user: { uid: string }): Promise<{ summary: EntitlementSummary }> };
  /** Told of every summary that goes out. */
  entitlementsUpdated: (summary: EntitlementSummary) => void;
  /** Where the Gemini API answers. */
  geminiOrigin: string;
  fetchImpl: typeof fetch;
}

interface Answer {
  status: number;
  body: object;
}

const refusal = (status: number, code: string): Answer => ({ status, body: { error: { code } } });
/** As the Gemini API would say it. */
const modelRefusal = (code: number, message: string): Answer => ({
  status: code,
  body: { error: { code, message } },
});

/**
 * Answers on this computer what the cloud workspace service answers elsewhere: its health, the
 * account's entitlements, and calls to the Gemini API, for which an account's token counts as the key.
 * It doesn't listen yet.
 */
export function createZundraCloudServer(options: CloudServerOptions): Server {
  return createServer((request, response) => {
    const send = ({ status, body }: Answer) =>
      response
        .writeHead(status, { "Content-Type": "application/json", "Cache-Control": "no-store" })
        .end(JSON.stringify(body));
    answer(request, response, options).then(
      (answered) => answered && send(answered),
      () => (response.headersSent ? response.destroy() : send(refusal(502, "unavailable"))),
    );
  });
}

/** Nothing when the answer has gone out already. */
async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  options: CloudServerOptions,
): Promise<Answer | undefined> {
  // A foreign page could have its own name lead here, but the name would still show.
  const host = `127.0.0.1:${request.socket.localPort}`;
  if (request.headers.host !== host) return refusal(403, "forbidden_host");
  const path = relayedPath(request.url);
  if (path) return askGemini(request, response, path, options);
  switch (`${request.method} ${request.url}`) {
    case "GET /health":
      return { status: 200, body: { geminiApiKeyConfigured: options.readKey() !== null } };
    case "POST /v1/account/sync":
      return syncAccount(request, options);
    default:
      return refusal(404, "not_found");
  }
}

async function syncAccount(request: IncomingMessage, options: CloudServerOptions): Promise<Answer> {
  const token = /^Bearer (\S+)$/.exec(request.headers.authorization ?? "")?.[1];
  const summary = await entitlementsOf(token, options);
  if (!summary) return refusal(401, "unauthenticated");
  options.entitlementsUpdated(summary);
  return { status: 200, body: { entitlements: summary } };
}

async function askGemini(
  request: IncomingMessage,
  response: ServerResponse,
  path: string,
  options: CloudServerOptions,
): Promise<Answer | undefined> {
  const token = String(request.headers["x-goog-api-key"] ?? "");
  const summary = await entitlementsOf(token, options);
  if (!summary) return modelRefusal(401, "The account's sign-in is no longer valid.");
  const key = options.readKey();
  if (key === null || summary.credits.balance <= 0) {
    return modelRefusal(402, "No credits are left.");
  }
  const { geminiOrigin: origin, fetchImpl } = options;
  await relay(request, response, path, { origin, key, fetchImpl });
  return undefined;
}

async function entitlementsOf(token: string | undefined, options: CloudServerOptions) {
  const user = token && (await options.verifyIdToken(token).catch(() => undefined));
  return user ? (await options.entitlements.ensureUser(user)).summary : undefined;
}
