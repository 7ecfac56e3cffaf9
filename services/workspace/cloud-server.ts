import { createServer, type IncomingMessage, type Server } from "node:http";
import type { EntitlementSummary } from "@zundra/protocol/entitlements";

export interface CloudServerOptions {
  /** The key for the Gemini API, as it is at the moment. */
  readKey: () => string | null;
  /** Gives whom an account's token belongs to, or fails. */
  verifyIdToken: (token: string) => Promise<{ uid: string }>;
  entitlements: { ensureUser(user: { uid: string }): Promise<{ summary: EntitlementSummary }> };
  /** Told of every summary that goes out. */
  entitlementsUpdated: (summary: EntitlementSummary) => void;
}

interface Answer {
  status: number;
  body: object;
}

const refusal = (status: number, code: string): Answer => ({ status, body: { error: { code } } });

/**
 * Answers on this computer what the cloud workspace service answers elsewhere, so far its health and
 * the account's entitlements. It doesn't listen yet.
 */
export function createZundraCloudServer(options: CloudServerOptions): Server {
  return createServer((request, response) => {
    const send = ({ status, body }: Answer) =>
      response
        .writeHead(status, { "Content-Type": "application/json", "Cache-Control": "no-store" })
        .end(JSON.stringify(body));
    answer(request, options).then(send, () => send(refusal(500, "internal")));
  });
}

async function answer(request: IncomingMessage, options: CloudServerOptions): Promise<Answer> {
  // A foreign page could have its own name lead here, but the name would still show.
  const host = `127.0.0.1:${request.socket.localPort}`;
  if (request.headers.host !== host) return refusal(403, "forbidden_host");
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
  const user = token && (await options.verifyIdToken(token).catch(() => undefined));
  if (!user) return refusal(401, "unauthenticated");
  const { summary } = await options.entitlements.ensureUser(user);
  options.entitlementsUpdated(summary);
  return { status: 200, body: { entitlements: summary } };
}
