import type { IdentityUser } from "@zundra/protocol/records/identity";
import { type Settings, settings } from "@zundra/protocol/settings";
import { type JWTPayload, type JWTVerifyGetKey, jwtVerify } from "jose";
import { SignInRequiredError } from "./sign-in-required.ts";

/** By how many seconds this computer's clock may be behind the platform's. */
const clockTolerance = 5;

const signInProviders = ["google.com", "apple.com"];

export interface VerifiedIdentity {
  user: IdentityUser;
  /** In milliseconds since 1970. */
  expiresAt: number;
}

/** Gives the user whom an ID token proves; fails when it proves nobody. */
export async function verifyFirebaseIdentity(
  token: string,
  projectId: string,
  keys: JWTVerifyGetKey,
  { identity, google }: Pick<Settings, "identity" | "google"> = settings,
): Promise<VerifiedIdentity> {
  const { payload } = await jwtVerify(token, keys, {
    algorithms: ["RS256"],
    issuer: identity.issuerPrefix + projectId,
    audience: projectId,
    clockTolerance,
  });
  const { sub, exp } = payload;
  if (!sub || sub.length > 128 || exp === undefined || !isOfASignIn(payload)) {
    throw new SignInRequiredError();
  }
  return { user: userFrom(sub, payload, google.profilePictureHosts), expiresAt: exp * 1000 };
}

function isOfASignIn({ iat, auth_time: signedInAt, firebase }: JWTPayload): boolean {
  const latest = Date.now() / 1000 + clockTolerance;
  const isPast = (time: unknown) => typeof time === "number" && time <= latest;
  const provider = (firebase as { sign_in_provider?: unknown } | undefined)?.sign_in_provider;
  return isPast(iat) && isPast(signedInAt) && signInProviders.includes(String(provider));
}

function userFrom(uid: string, claims: JWTPayload, pictureHosts: readonly string[]): IdentityUser {
  const email = shortText(claims["email"], 320);
  return {
    uid,
    displayName: shortText(claims["name"], 200) || email?.split("@")[0] || "Zundra account",
    email,
    emailVerified: claims["email_verified"] === true,
    photoURL: pictureAddress(claims["picture"], pictureHosts),
  };
}

function shortText(value: unknown, maximumLength: number): string | null {
  return typeof value === "string" && value.length <= maximumLength ? value : null;
}

/** Pages load this address, so it may only lead to a picture, and tell nobody who asks for it. */
function pictureAddress(value: unknown, hosts: readonly string[]): string | null {
  const text = shortText(value, 2048);
  if (text === null || !URL.canParse(text)) return null;
  const { protocol, host, username, password, search, hash } = new URL(text);
  const isPlain = protocol === "https:" && username + password + search + hash === "";
  return isPlain && hosts.includes(host) ? text : null;
}
