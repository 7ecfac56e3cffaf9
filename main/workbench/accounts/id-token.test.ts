import { createLocalJWKSet, exportJWK, generateKeyPair, type JWTPayload, SignJWT } from "jose";
import { expect, test } from "vitest";
import { verifyFirebaseIdentity } from "./id-token.ts";

const { privateKey, publicKey } = await generateKeyPair("RS256");
const keys = createLocalJWKSet({
  keys: [{ ...(await exportJWK(publicKey)), kid: "1", alg: "RS256" }],
});
const now = () => Math.floor(Date.now() / 1000);

async function verify(claims: JWTPayload) {
  const token = await new SignJWT({
    iss: "https://securetoken.google.com/project",
    aud: "project",
    sub: "uid",
    iat: now(),
    auth_time: now(),
    exp: now() + 3600,
    firebase: { sign_in_provider: "google.com" },
    ...claims,
  })
    .setProtectedHeader({ alg: "RS256", kid: "1" })
    .sign(privateKey);
  return verifyFirebaseIdentity(token, "project", keys);
}

test.each<[string, string, () => JWTPayload]>([
  ["of another project", '"aud"', () => ({ aud: "other" })],
  ["of another issuer", '"iss"', () => ({ iss: "https://securetoken.google.com/other" })],
  ["that has expired", '"exp"', () => ({ exp: now() - 6 })],
  ["from the future", "Sign in", () => ({ iat: now() + 7 })],
  ["of a sign-in in the future", "Sign in", () => ({ auth_time: now() + 7 })],
  [
    "of a sign-in with a password",
    "Sign in",
    () => ({ firebase: { sign_in_provider: "password" } }),
  ],
  ["without a user", "Sign in", () => ({ sub: "" })],
  ["with an endless user", "Sign in", () => ({ sub: "u".repeat(129) })],
])("a token %s proves nobody", async (_name, message, claims) => {
  await expect(verify(claims())).rejects.toThrow(message);
});

test.each<[JWTPayload, object]>([
  [
    { iat: now() + 3, exp: now() - 3 },
    { displayName: "Zundra account", email: null },
  ],
  [
    { email: "ana@example.com", email_verified: "yes" },
    { displayName: "ana", emailVerified: false },
  ],
  [
    { name: "Ana", picture: "https://lh3.googleusercontent.com/a" },
    { displayName: "Ana", photoURL: "https://lh3.googleusercontent.com/a" },
  ],
  [{ picture: "https://lh3.googleusercontent.com/a?track=me" }, { photoURL: null }],
  [{ picture: "http://lh3.googleusercontent.com/a" }, { photoURL: null }],
  [{ picture: "https://elsewhere.test/a" }, { photoURL: null }],
])("a user is who the token says, as far as that can be shown (%#)", async (claims, user) => {
  expect((await verify(claims)).user).toMatchObject(user);
});
