import { createHash } from "node:crypto";
import type { Settings } from "@zundra/protocol/settings";
import * as z from "zod";
import type { Fetch } from "../../network/system-fetch.ts";
import { normalizeScopes } from "./google-scopes.ts";
import { post } from "./post.ts";
import { type GoogleGrant, tokenSchema } from "./session-record.ts";
import type { GoogleClient } from "./sign-in-configuration.ts";

export interface GoogleQuestion {
  redirectUri: string;
  scopes: readonly string[];
  state: string;
  codeVerifier: string;
  /** "consent" shows what is asked for even to those who have allowed something before. */
  prompt: "consent" | "select_account";
  loginHint?: string | undefined;
}

/** What Google answered to a code: the grant, and the tokens that prove the account to others. */
export interface GoogleAnswer {
  grant: GoogleGrant;
  proofs: { access_token?: string | undefined; id_token?: string | undefined };
}

const token = tokenSchema.min(1).optional().catch(undefined);
const answerSchema = z.object({
  access_token: token,
  refresh_token: token,
  id_token: token,
  expires_in: z.number().positive().optional().catch(undefined),
  scope: z.string().optional().catch(undefined),
});

/** Google's OAuth, for a program that has a client of its own there. */
export class GoogleOAuth {
  readonly #settings: Settings["google"];
  readonly #fetch: Fetch;
  readonly #client: () => GoogleClient | undefined;

  constructor(settings: Settings["google"], fetch: Fetch, client: () => GoogleClient | undefined) {
    this.#settings = settings;
    this.#fetch = fetch;
    this.#client = client;
  }

  /** The address at which the user decides. */
  questionAddress(question: GoogleQuestion): string {
    const address = new URL(this.#settings.authorizationAddress);
    const parameters = {
      client_id: this.#knownClient().id,
      redirect_uri: question.redirectUri,
      response_type: "code",
      scope: question.scopes.join(" "),
      access_type: "offline",
      include_granted_scopes: "true",
      state: question.state,
      code_challenge: createHash("sha256").update(question.codeVerifier).digest("base64url"),
      code_challenge_method: "S256",
      prompt: question.prompt,
      ...(question.loginHint ? { login_hint: question.loginHint } : {}),
    };
    for (const [name, value] of Object.entries(parameters)) address.searchParams.set(name, value);
    return address.href;
  }

  async exchangeCode(
    code: string,
    { codeVerifier, redirectUri, scopes }: GoogleQuestion,
  ): Promise<GoogleAnswer> {
    const client = this.#knownClient();
    const answer = await this.#ask({
      code,
      client_id: client.id,
      client_secret: client.secret,
      redirect_uri: redirectUri,
      grant_type: "authorization_code",
      code_verifier: codeVerifier,
    });
    return {
      grant: { ...grantOf(answer), scopes: normalizeScopes(answer.scope || scopes) },
      proofs: { access_token: answer.access_token, id_token: answer.id_token },
    };
  }

  async renewAccess(refreshToken: string): Promise<GoogleGrant & { accessToken: string }> {
    const client = this.#knownClient();
    try {
      const answer = await this.#ask({
        client_id: client.id,
        client_secret: client.secret,
        refresh_token: refreshToken,
        grant_type: "refresh_token",
      });
      const { accessToken, expiresAt = Date.now() + 3_600_000 } = grantOf(answer);
      if (!accessToken) throw new Error("Google answered without an access token.");
      return { accessToken, expiresAt, scopes: normalizeScopes(answer.scope) };
    } catch (cause) {
      const message = "Google Workspace access could not be refreshed. Sign in with Google again.";
      throw new Error(message, { cause });
    }
  }

  #knownClient(): GoogleClient {
    const client = this.#client();
    if (!client) throw new Error("Google OAuth client configuration is unavailable.");
    return client;
  }

  async #ask(parameters: Record<string, string>): Promise<z.infer<typeof answerSchema>> {
    const { tokenAddress } = this.#settings;
    const answer = await post(this.#fetch, tokenAddress, new URLSearchParams(parameters));
    return answerSchema.parse(answer);
  }
}

function grantOf(answer: z.infer<typeof answerSchema>): Omit<GoogleGrant, "scopes"> {
  const { access_token: accessToken, refresh_token: refreshToken, expires_in: seconds } = answer;
  const expiresAt = seconds === undefined ? undefined : Date.now() + seconds * 1000;
  return { accessToken, refreshToken, expiresAt };
}
