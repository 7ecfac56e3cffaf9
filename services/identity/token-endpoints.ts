import * as z from "zod";
import { type AccountTokens, type LocalAccount, tokenLifetime } from "./account-tokens.ts";
import { Refusal } from "./refusal.ts";
import type { SignInCodes } from "./sign-in-codes.ts";

/** The one program that may ask this service. */
export interface ProgramClient {
  id: string;
  secret: string;
  apiKey: string;
}

const signInSchema = z.object({ postBody: z.string() });

/** Where programs get their tokens, in the words of the services that this one stands in for. */
export class TokenEndpoints {
  readonly #client: ProgramClient;
  readonly #codes: SignInCodes;
  readonly #tokens: () => Promise<AccountTokens>;

  constructor(client: ProgramClient, codes: SignInCodes, tokens: () => Promise<AccountTokens>) {
    this.#client = client;
    this.#codes = codes;
    this.#tokens = tokens;
  }

  /** Google's part: gives tokens for a code, or a new access token. */
  async grant(form: URLSearchParams): Promise<object> {
    const field = (name: string) => form.get(name) ?? "";
    if (field("client_id") !== this.#client.id || field("client_secret") !== this.#client.secret) {
      throw new Refusal("The program is unknown.");
    }
    const tokens = await this.#tokens();
    if (field("grant_type") === "refresh_token") {
      const { account, scope } = await accept(tokens, field("refresh_token"), "google-renewal");
      return this.#access(account, scope);
    }
    const answer = this.#codes.redeem(field("code"), field("code_verifier"), field("redirect_uri"));
    if (!answer) throw new Refusal("The code is not, or no longer, valid.");
    const { account, question } = answer;
    const scope = question.scopes.join(" ");
    return {
      ...(await this.#access(account, scope)),
      refresh_token: await tokens.ownToken(account, "google-renewal", scope),
      id_token: await tokens.ownToken(account, "google-sign-in"),
    };
  }

  /** The identity platform's part: makes an account's session out of a token of Google's. */
  async signIn(body: string, apiKey: string | null): Promise<object> {
    this.#checkKey(apiKey);
    const proof = new URLSearchParams(signInSchema.parse(JSON.parse(body)).postBody);
    const token = proof.get("access_token") ?? proof.get("id_token") ?? "";
    const tokens = await this.#tokens();
    const { account } = await accept(tokens, token, "google-sign-in");
    return {
      idToken: await tokens.identityToken(account),
      refreshToken: await tokens.ownToken(account, "session-renewal"),
      expiresIn: String(tokenLifetime),
      localId: account.uid,
    };
  }

  async renewSession(form: URLSearchParams, apiKey: string | null): Promise<object> {
    this.#checkKey(apiKey);
    const refreshToken = form.get("refresh_token") ?? "";
    const tokens = await this.#tokens();
    const { account } = await accept(tokens, refreshToken, "session-renewal");
    return {
      id_token: await tokens.identityToken(account),
      refresh_token: refreshToken,
      expires_in: String(tokenLifetime),
      user_id: account.uid,
    };
  }

  async #access(account: LocalAccount, scope: string): Promise<object> {
    const tokens = await this.#tokens();
    return {
      access_token: await tokens.ownToken(account, "google-sign-in"),
      expires_in: tokenLifetime,
      scope,
      token_type: "Bearer",
    };
  }

  #checkKey(apiKey: string | null): void {
    if (apiKey !== this.#client.apiKey) throw new Refusal("The program is unknown.");
  }
}

async function accept(
  tokens: AccountTokens,
  token: string,
  purpose: Parameters<AccountTokens["accept"]>[1],
): ReturnType<AccountTokens["accept"]> {
  try {
    return await tokens.accept(token, purpose);
  } catch (cause) {
    throw new Refusal("The token is not, or no longer, valid.", { cause });
  }
}
