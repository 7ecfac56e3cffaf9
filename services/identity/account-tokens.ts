import { createHmac } from "node:crypto";
import {
  createLocalJWKSet,
  importJWK,
  type JSONWebKeySet,
  type JWTPayload,
  jwtVerify,
  SignJWT,
} from "jose";
import * as z from "zod";
import type { KeyMaterial } from "./key-material.ts";

export interface LocalAccount {
  uid: string;
  name: string;
  /** In seconds since 1970. */
  signedInAt: number;
}

/** What a token is good for; it stands in the token as its audience. */
type Purpose = "session-renewal" | "google-sign-in" | "google-renewal";

const claimsSchema = z.object({ sub: z.string(), name: z.string(), auth_time: z.number() });

/** In seconds. Tokens that only serve to get others last for good. */
export const tokenLifetime = 3600;

/** Makes and checks tokens. They carry all that is known of an account, so nothing else is stored. */
export class AccountTokens {
  readonly keySet: JSONWebKeySet;
  readonly #keys: KeyMaterial;
  readonly #issuer: string;
  readonly #projectId: string;

  constructor(keys: KeyMaterial, project: { issuerPrefix: string; projectId: string }) {
    this.keySet = { keys: [keys.publicKey] };
    this.#keys = keys;
    this.#issuer = project.issuerPrefix + project.projectId;
    this.#projectId = project.projectId;
  }

  /** The account of whoever gives this name: the same at every time, in any spelling of its letters. */
  account(name: string): LocalAccount {
    const key = name.normalize("NFKC").toLowerCase();
    const uid = createHmac("sha256", this.#keys.accountKey).update(key).digest("hex").slice(0, 28);
    return { uid, name, signedInAt: Math.floor(Date.now() / 1000) };
  }

  /** The token that proves the account to programs. */
  identityToken(account: LocalAccount): Promise<string> {
    const firebase = { identities: {}, sign_in_provider: "google.com" };
    return this.#sign(account, this.#projectId, { firebase, user_id: account.uid }, tokenLifetime);
  }

  /** A token that only this service takes, and only for its purpose. */
  ownToken(account: LocalAccount, purpose: Purpose, scope = ""): Promise<string> {
    const lifetime = purpose === "google-sign-in" ? tokenLifetime : undefined;
    return this.#sign(account, purpose, { scope }, lifetime);
  }

  async accept(token: string, purpose: Purpose): Promise<{ account: LocalAccount; scope: string }> {
    const { payload } = await jwtVerify(token, createLocalJWKSet(this.keySet), {
      issuer: this.#issuer,
      audience: purpose,
    });
    const { sub: uid, name, auth_time: signedInAt } = claimsSchema.parse(payload);
    return { account: { uid, name, signedInAt }, scope: String(payload["scope"]) };
  }

  async #sign(
    { uid, name, signedInAt }: LocalAccount,
    audience: string,
    claims: JWTPayload,
    lifetime?: number,
  ): Promise<string> {
    const now = Math.floor(Date.now() / 1000);
    // The clock may have been ahead at the sign-in, and a token from the future would prove nothing.
    const token = new SignJWT({ ...claims, name, auth_time: Math.min(signedInAt, now) })
      .setProtectedHeader({ alg: "RS256", kid: this.#keys.publicKey.kid ?? "" })
      .setIssuer(this.#issuer)
      .setAudience(audience)
      .setSubject(uid)
      .setIssuedAt(now);
    if (lifetime !== undefined) token.setExpirationTime(now + lifetime);
    return token.sign(await importJWK(this.#keys.signingKey, "RS256"));
  }
}
