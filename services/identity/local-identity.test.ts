import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { settings } from "@zundra/protocol/settings";
import { decodeJwt } from "jose";
import { afterEach, beforeEach, expect, test } from "vitest";
import { LocalIdentity } from "./local-identity.ts";

const returnAddress = "http://localhost:1234/auth/flow/callback";
// The challenge is the SHA-256 of the verifier, as RFC 7636 gives both for an example.
const codeVerifier = "dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk";
const codeChallenge = "E9Melhoa2OwvFrEMTJguCHaoeK1t8URWbuGJSstw-cM";

let home: string;
let service: LocalIdentity;
let origin: string;
let client: Record<string, string>;
beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "local-identity-"));
  await start();
});
afterEach(async () => {
  await service.stop();
  rmSync(home, { recursive: true, force: true });
});

async function start(): Promise<void> {
  service = new LocalIdentity({ home, pageFolder: home });
  const project = await service.start(settings);
  origin = project.settings.identity.tokenOrigin;
  client = JSON.parse(readFileSync(project.configPath, "utf8")) as Record<string, string>;
}

async function ask(
  name: string,
  query: Record<string, string> = {},
  from = origin,
): Promise<Response> {
  const parameters = new URLSearchParams({
    client_id: client["googleClientId"] ?? "",
    redirect_uri: returnAddress,
    response_type: "code",
    scope: "email https://www.googleapis.com/auth/drive.file",
    state: "state",
    code_challenge: codeChallenge,
    code_challenge_method: "S256",
    ...query,
  });
  return fetch(`${origin}/authorize?${parameters.toString()}`, {
    method: "POST",
    headers: { Origin: from },
    body: new URLSearchParams({ name }),
    redirect: "manual",
  });
}

async function codeFor(name: string): Promise<string> {
  const location = (await ask(name)).headers.get("location") ?? "";
  expect(location.startsWith(`${returnAddress}?code=`)).toBe(true);
  return new URL(location).searchParams.get("code") ?? "";
}

async function exchange(code: string, changes: Record<string, string> = {}): Promise<Response> {
  return fetch(`${origin}/token`, {
    method: "POST",
    body: new URLSearchParams({
      client_id: client["googleClientId"] ?? "",
      client_secret: client["googleClientSecret"] ?? "",
      grant_type: "authorization_code",
      redirect_uri: returnAddress,
      code_verifier: codeVerifier,
      code,
      ...changes,
    }),
  });
}

async function uidOf(name: string): Promise<string | undefined> {
  const { id_token: token } = (await (await exchange(await codeFor(name))).json()) as {
    id_token: string;
  };
  return decodeJwt(token).sub;
}

test("a name is one account, in any spelling and after any restart, under keys that stay private", async () => {
  const ana = await uidOf("Ana");
  await service.stop();
  await start();
  expect([await uidOf(" ANA "), (await uidOf("Anna")) === ana]).toEqual([ana, false]);
  expect(statSync(join(home, "identity", "keys.json")).mode & 0o777).toBe(0o600);
  const { keys } = (await (await fetch(`${origin}/keys`)).json()) as { keys: object[] };
  expect(Object.keys(keys[0] ?? {}).toSorted()).toEqual(["alg", "e", "kid", "kty", "n", "use"]);
});

test("a code serves once, and only whoever asked for it", async () => {
  for (const field of ["code_verifier", "client_secret", "redirect_uri"]) {
    expect((await exchange(await codeFor("Ana"), { [field]: "other" })).status).toBe(400);
  }
  const code = await codeFor("Ana");
  expect(await (await exchange(code)).json()).toMatchObject({ scope: "email", expires_in: 3600 });
  expect((await exchange(code)).status).toBe(400);
});

test.each<[string, Record<string, string>, string, string?]>([
  ["whose answer would leave this computer", { redirect_uri: "https://evil.test/" }, "Ana"],
  ["of an unknown program", { client_id: "other" }, "Ana"],
  ["that another page has sent", {}, "Ana", "http://evil.test"],
  ["without a name", {}, " \n "],
])("refuses a sign-in %s", async (_case, query, name, from) => {
  expect((await ask(name, query, from)).status).toBe(400);
});

test("damaged keys are kept, and whoever wants to sign in is told", async () => {
  const path = join(home, "identity", "keys.json");
  writeFileSync(path, "{", { mode: 0o600 });
  const response = await ask("Ana");
  expect([response.status, await response.text()]).toEqual([
    400,
    expect.stringContaining(`${path} is damaged`),
  ]);
  expect(readFileSync(path, "utf8")).toBe("{");
  rmSync(path);
  expect((await ask("Ana")).status).toBe(303);
});
