import { createHash, randomUUID } from "node:crypto";
import { answerJson, type LoopbackService, startLoopbackService } from "./loopback-service.ts";

export interface GoogleAccountDouble extends LoopbackService {
  /** What the next token answers say in place of the ordinary; a text refuses. */
  next: Record<string, unknown> | "refuse";
  /** The user allows what an address asks for, and the browser goes back; gives the page that it shows. */
  allow: (address: string, changes?: Record<string, string>) => Promise<Response>;
}

/**
 * One account at Google: the address that gives tokens, and the services that take them. `answers` tells by
 * the beginning of a path what they say.
 */
export async function startGoogleAccount(
  answers: Record<string, unknown> = {},
): Promise<GoogleAccountDouble> {
  const codes = new Map<string, URLSearchParams>();
  const refreshTokens = new Map<string, string>();
  const accessTokens = new Set<string>();

  const grant = (form: URLSearchParams): Record<string, unknown> | undefined => {
    const refresh = form.get("refresh_token") ?? "";
    const client = form.get("client_id") ?? "";
    const asked = codes.get(form.get("code") ?? "");
    codes.delete(form.get("code") ?? "");
    const isCode =
      asked?.get("client_id") === client &&
      asked.get("redirect_uri") === form.get("redirect_uri") &&
      asked.get("code_challenge") === challenge(form.get("code_verifier") ?? "");
    const isRefresh = refreshTokens.get(refresh) === client;
    if (!form.get("client_secret") || !(isCode || isRefresh)) return undefined;
    const token = `access-${randomUUID()}`;
    accessTokens.add(token);
    const answer = { access_token: token, expires_in: 3600, token_type: "Bearer" };
    if (!isCode) return answer;
    const refresh_token = `refresh-${randomUUID()}`;
    refreshTokens.set(refresh_token, client);
    return { ...answer, refresh_token, scope: asked.get("scope") };
  };

  const service = await startLoopbackService(({ path, bytes, headers }, response) => {
    if (path === "/token") {
      const answer = grant(new URLSearchParams(bytes.toString()));
      const { next } = double;
      double.next = {};
      if (!answer || next === "refuse") answerJson(response, { error: "invalid_grant" }, 400);
      else answerJson(response, { ...answer, ...next });
      return;
    }
    const isKnown = accessTokens.has(headers.authorization?.replace("Bearer ", "") ?? "");
    const [, answer] = Object.entries(answers).find(([start]) => path.startsWith(start)) ?? [];
    if (!isKnown) answerJson(response, { error: "unauthenticated" }, 401);
    else answerJson(response, answer ?? { error: "not found" }, answer === undefined ? 404 : 200);
  });
  const double: GoogleAccountDouble = {
    ...service,
    next: {},
    allow(address, changes = {}) {
      const question = new URL(address).searchParams;
      const code = randomUUID();
      codes.set(code, question);
      const back = new URL(question.get("redirect_uri")!);
      const parameters = { code, state: question.get("state")!, ...changes };
      for (const [name, value] of Object.entries(parameters)) back.searchParams.set(name, value);
      return fetch(back);
    },
  };
  return double;
}

const challenge = (verifier: string) => createHash("sha256").update(verifier).digest("base64url");
