import type { Settings } from "@zundra/protocol/settings";
import {
  createLocalJWKSet,
  createRemoteJWKSet,
  customFetch,
  type JSONWebKeySet,
  type JWTVerifyGetKey,
} from "jose";
import * as z from "zod";
import type { Fetch } from "../../network/system-fetch.ts";
import type { GoogleAnswer } from "./google-oauth.ts";
import { type VerifiedIdentity, verifyFirebaseIdentity } from "./id-token.ts";
import { post, RefusedError } from "./post.ts";
import { type AccountTokens, tokenSchema } from "./session-record.ts";
import { readSignInConfiguration, type SignInConfiguration } from "./sign-in-configuration.ts";
import { SignInRequiredError } from "./sign-in-required.ts";

export interface IdentityPlatformOptions {
  settings: Pick<Settings, "identity" | "google">;
  configPath: string;
  fetch: Fetch;
  /** Replaces the keys that the platform publishes. */
  signingKeys?: JSONWebKeySet | undefined;
}

/** An account that the platform has just proven, with the tokens to go on with. */
export interface ProvenAccount extends VerifiedIdentity {
  tokens: AccountTokens;
}

const token = tokenSchema.min(1);
const renewedSchema = z.object({
  id_token: tokenSchema.optional(),
  access_token: tokenSchema.optional(),
  refresh_token: token,
});
const signedInSchema = z.object({ idToken: token, refreshToken: token });

export type PlatformTokens = z.infer<typeof signedInSchema>;

/** The service that knows the accounts and signs their tokens. */
export class IdentityPlatform {
  readonly #options: IdentityPlatformOptions;
  readonly #keys: JWTVerifyGetKey & { fresh?: boolean; reload?: () => Promise<void> };

  constructor(options: IdentityPlatformOptions) {
    this.#options = options;
    this.#keys = options.signingKeys
      ? createLocalJWKSet(options.signingKeys)
      : createRemoteJWKSet(new URL(options.settings.identity.keySetAddress), {
          timeoutDuration: 10_000,
          [customFetch]: (address, request) => options.fetch(address, request),
        });
  }

  /** Fetches the platform's keys in the background, so that they are there when a token comes. */
  warmKeys(): void {
    if (this.#keys.fresh === false) this.#keys.reload?.().catch(() => {});
  }

  /** Read again each time: it may have been put right meanwhile. */
  configuration(): SignInConfiguration {
    return readSignInConfiguration(this.#options.configPath, this.#options.settings.identity);
  }

  async verify(idToken: string): Promise<VerifiedIdentity> {
    const { projectId } = this.configuration().web;
    return verifyFirebaseIdentity(idToken, projectId, this.#keys, this.#options.settings);
  }

  /** New tokens for the account with this uid, and for no other. */
  async renew(refreshToken: string, uid: string): Promise<ProvenAccount> {
    try {
      const answer = await post(
        this.#options.fetch,
        this.#address(this.#options.settings.identity.tokenOrigin, "token"),
        new URLSearchParams({ grant_type: "refresh_token", refresh_token: refreshToken }),
      );
      const renewed = renewedSchema.parse(answer);
      const idToken = renewed.id_token || renewed.access_token || "";
      const verified = await this.verify(idToken);
      if (verified.user.uid !== uid) throw new Error("The tokens belong to another account.");
      return { ...verified, tokens: { uid, idToken, refreshToken: renewed.refresh_token } };
    } catch (cause) {
      throw new SignInRequiredError({ cause });
    }
  }

  /** Tries Google's proofs one after the other: the platform may accept only one of them. */
  async signInWithGoogle(proofs: GoogleAnswer["proofs"]): Promise<PlatformTokens> {
    for (const [name, proof] of Object.entries(proofs)) {
      const tokens = proof && (await this.#signInWith(new URLSearchParams({ [name]: proof })));
      if (tokens) return tokens;
    }
    throw new Error("The identity platform accepted none of Google's tokens.");
  }

  async #signInWith(proof: URLSearchParams): Promise<PlatformTokens | undefined> {
    proof.set("providerId", "google.com");
    try {
      const answer = await post(
        this.#options.fetch,
        this.#address(this.#options.settings.identity.toolkitOrigin, "accounts:signInWithIdp"),
        { requestUri: "http://localhost", returnSecureToken: true, postBody: proof.toString() },
      );
      return signedInSchema.safeParse(answer).data;
    } catch (error) {
      if (error instanceof RefusedError) return undefined;
      throw error;
    }
  }

  #address(origin: string, operation: string): string {
    return `${origin}/v1/${operation}?key=${this.configuration().web.apiKey}`;
  }
}
