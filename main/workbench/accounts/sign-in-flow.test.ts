import { once } from "node:events";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, request } from "node:http";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  answerAs,
  cookies,
  keepCookie,
  LocalAccounts,
  locationOf,
  type TestIdentity,
} from "./testing/local-accounts.ts";

let accounts: LocalAccounts;
let program: TestIdentity;
let address: URL;
beforeEach(async () => {
  accounts = new LocalAccounts();
  const pages = join(accounts.home, "pages");
  mkdirSync(join(pages, "assets"), { recursive: true });
  writeFileSync(join(pages, "index.html"), "<p>page</p>");
  program = await accounts.start({ browserDirectory: pages, language: () => "de" });
  await begin();
});
afterEach(() => accounts.close());

async function begin(): Promise<void> {
  await program.identity.begin();
  address = new URL(program.opened.at(-1) ?? "");
}

interface Visit {
  method?: string;
  /** After the flow's own path, unless it begins with a slash. */
  path?: string;
  headers?: Record<string, string>;
  body?: string;
}

/** A visit byte by byte as it is told: `fetch` would tidy up paths and headers. */
async function visit({ method = "GET", path = "", headers, body }: Visit) {
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    request(
      {
        host: "127.0.0.1",
        port: address.port,
        method,
        path: path.startsWith("/") ? path : address.pathname + path,
        headers: { host: address.host, cookie: cookies.get(address.host) ?? "", ...headers },
      },
      resolve,
    )
      .on("error", reject)
      .end(body);
  });
  keepCookie(address.host, response.headers["set-cookie"]?.[0]);
  return { status: response.statusCode, headers: response.headers, text: await text(response) };
}

const ours = () => ({ origin: address.origin, "content-type": "application/json" });
const complete = (result: object | string, headers = ours()) =>
  visit({
    method: "POST",
    path: "complete",
    headers,
    body: typeof result === "string" ? result : JSON.stringify(result),
  });

const refused = "Sign-in could not be verified. Check your connection and try again.";

test.each<[string, () => Visit, number, string]>([
  [
    "to the number instead of the name",
    () => ({ headers: { host: `127.0.0.1:${address.port}` } }),
    403,
    "This sign-in request has expired.",
  ],
  ["to another path", () => ({ path: "/auth/other/" }), 404, "Not found"],
  [
    "from another page",
    () => ({
      method: "POST",
      path: "complete",
      headers: { ...ours(), origin: "http://evil.test" },
    }),
    403,
    "Unrecognized sign-in origin.",
  ],
  [
    "from another page, to come to the front",
    () => ({ method: "POST", path: "focus" }),
    403,
    "Unrecognized sign-in origin.",
  ],
  [
    "with a form",
    () => ({
      method: "POST",
      path: "complete",
      headers: { ...ours(), "content-type": "text/plain" },
    }),
    403,
    "Unrecognized sign-in origin.",
  ],
  [
    "of 40,001 bytes",
    () => ({ method: "POST", path: "complete", headers: ours(), body: "x".repeat(40_001) }),
    413,
    "Request too large",
  ],
  [
    "of 40,000 bytes that say nothing",
    () => ({ method: "POST", path: "complete", headers: ours(), body: "x".repeat(40_000) }),
    401,
    refused,
  ],
  [
    "with a token that nobody signed",
    () => ({
      method: "POST",
      path: "complete",
      headers: ours(),
      body: '{"idToken":"a.b.c","refreshToken":"r"}',
    }),
    401,
    refused,
  ],
  ["by another method", () => ({ method: "DELETE" }), 405, "Method not allowed"],
  ["for a file above the page's", () => ({ path: "../account-session.json" }), 403, "Invalid path"],
  ["for a folder", () => ({ path: "assets" }), 400, "Sign-in request could not be completed."],
])("refuses a request %s", async (_name, describe, status, message) => {
  const response = await visit(describe());
  expect([response.status, response.text]).toEqual([status, expect.stringContaining(message)]);
  expect(program.identity.getState()).toEqual({ status: "signing-in", user: null });
  expect(program.activated()).toBe(0);
});

test("goes on in the browser where it began, and in no other", async () => {
  await visit({});
  const stranger = { ...ours(), cookie: "zundra-sign-in=guessed" };
  for (const request of [{ path: "config" }, { method: "POST", path: "complete" }]) {
    expect(await visit({ ...request, headers: stranger })).toMatchObject({ status: 403 });
  }
  // The page finds no configuration, and says so to whoever reads it.
  const page = await visit({ path: "?provider=google", headers: stranger });
  expect(page).toMatchObject({ status: 200, text: "<p>page</p>" });
  expect(await visit({ path: "config" })).toMatchObject({ status: 200 });
});

test("leaves no address of `localhost` to another program", async () => {
  const other = createServer().listen(Number(address.port), "::1");
  // Without IPv6 there is nothing to take.
  expect(await once(other, "error")).toMatchObject([
    { code: expect.stringMatching("EADDRINUSE|EADDRNOTAVAIL|EAFNOSUPPORT") },
  ]);
});

test("serves the page under a strict policy, in the program's language", async () => {
  const page = await visit({});
  expect(page).toMatchObject({ status: 200, text: "<p>page</p>" });
  expect(page.headers["content-security-policy"]).toContain(
    "default-src 'none'; script-src 'self' ",
  );
  expect(JSON.parse((await visit({ path: "config" })).text)).toMatchObject({
    directGoogleOAuth: true,
    language: "de",
  });
});

test("takes one answer: neither a code nor a state serves twice", async () => {
  const question = new URL(await locationOf(address.href));
  const forged = { code: "c", state: "s".repeat(32) };
  const failed = `${address.pathname}?error=failed&lang=de&account=local`;
  const callback = (answer: Record<string, string>) =>
    visit({ path: `callback?${new URLSearchParams(answer).toString()}` });
  expect((await callback(forged)).headers.location).toBe(failed);
  // The true state has been used up by the forged one.
  expect(
    (await callback({ ...forged, state: question.searchParams.get("state") ?? "" })).headers
      .location,
  ).toBe(failed);
  expect((await callback({ error: "access_denied" })).headers.location).toContain(
    "error=cancelled",
  );

  expect(await answerAs("Ana", address.href)).toContain("completed=1&lang=de");
  expect(program.activated()).toBe(1);
  expect(await callback(forged)).toMatchObject({ status: 409 });
  expect(await complete({})).toMatchObject({ status: 409 });
  expect(await visit({ method: "POST", path: "focus", headers: ours() })).toMatchObject({
    status: 200,
  });
});

test("takes what the relay brings only with the state that it was given", async () => {
  await answerAs("Ana", address.href);
  const session = readFileSync(join(accounts.home, "account-session.json"), "utf8");
  const { idToken, refreshToken } = JSON.parse(session) as Record<string, string>;
  await program.identity.signOut();

  // Without a client of its own at Google, the program sends the browser to the relay.
  const { configPath } = await accounts.project();
  const { googleClientId, ...web } = JSON.parse(readFileSync(configPath, "utf8")) as object & {
    googleClientId: string;
  };
  expect(googleClientId).not.toBe("");
  writeFileSync(configPath, JSON.stringify(web));
  program = await accounts.start({
    hostedAuthBridgeUrl: "https://relay.test/desktop-auth/?port=1",
  });
  await begin();
  const relay = new URL(await locationOf(address.href)).searchParams;
  expect(Object.fromEntries(relay)).toEqual({
    port: address.port,
    flow: address.pathname.split("/")[2],
    state: expect.stringMatching(/^[\w-]{32}$/),
    scopes: expect.stringMatching(/^openid email profile \S+drive.file \S+drive.appdata$/),
    prompt: "select_account",
  });

  const result = { idToken, refreshToken, googleAccessToken: "g", googleScopes: ["email"] };
  expect(await complete(result)).toMatchObject({
    status: 401,
    text: expect.stringContaining(refused),
  });
  expect(await complete({ ...result, state: relay.get("state") })).toMatchObject({ status: 200 });
  expect(program.identity.getState()).toMatchObject({
    status: "signed-in",
    googleScopes: ["email"],
  });
});
