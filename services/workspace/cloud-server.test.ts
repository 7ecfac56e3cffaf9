import { request } from "node:http";
import type { AddressInfo } from "node:net";
import { InteractionsClient } from "@zundra/gateway/interactions";
import type { EntitlementSummary } from "@zundra/protocol/entitlements";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type GeminiDouble, startGeminiDouble } from "../../tests/doubles/gemini-api.ts";
import { createZundraCloudServer } from "./cloud-server.ts";
import { relayedPath } from "./gemini-relay.ts";

const summary = { firebaseUid: "ada", credits: { balance: 5 } } as EntitlementSummary;
const updated: EntitlementSummary[] = [];
let key: string | null = null;
let balance = 5;
let gemini: GeminiDouble;

const server = createZundraCloudServer({
  readKey: () => key,
  verifyIdToken: async (token) => {
    if (token !== "good") throw new Error("forged");
    return { uid: "ada" };
  },
  entitlements: {
    ensureUser: async () => ({ summary: { ...summary, credits: { ...summary.credits, balance } } }),
  },
  entitlementsUpdated: (next) => updated.push(next),
  get geminiOrigin() {
    return gemini.url;
  },
  fetchImpl: fetch,
});

beforeEach(async () => {
  gemini = await startGeminiDouble();
  await listenOnLoopback(server);
});
afterEach(() => Promise.all([closeServer(server), gemini.close()]));

/** `fetch` would not send a foreign name. */
function ask(method: string, path: string, headers = {}): Promise<[number, unknown]> {
  const { port } = server.address() as AddressInfo;
  return new Promise((resolve, reject) => {
    const asked = request({ port, method, path, headers }, (response) => {
      const { statusCode = 0 } = response;
      response.toArray().then((parts) => resolve([statusCode, JSON.parse(parts.join(""))]), reject);
    });
    asked.setHeader("Connection", "close").on("error", reject).end();
  });
}

const here = () => ({ Host: `127.0.0.1:${(server.address() as AddressInfo).port}` });

test("health tells whether there is a key, at every question anew", async () => {
  expect(await ask("GET", "/health", here())).toEqual([200, { geminiApiKeyConfigured: false }]);
  key = "AIza";
  expect(await ask("GET", "/health", here())).toEqual([200, { geminiApiKeyConfigured: true }]);
});

const sync = (headers: object) => ask("POST", "/v1/account/sync", headers);

test("an account learns its entitlements by its own token alone", async () => {
  for (const Authorization of ["", "Bearer forged", "good"]) {
    expect((await sync({ ...here(), Authorization }))[0]).toBe(401);
  }
  const good = { Authorization: "Bearer good" };
  expect((await sync({ Host: "elsewhere.example", ...good }))[0]).toBe(403);
  expect(updated).toEqual([]);
  expect(await sync({ ...here(), ...good })).toEqual([200, { entitlements: summary }]);
  expect(updated).toEqual([summary]);
});

test("an account's token counts as the key for the Gemini API while it has credits", async () => {
  key = gemini.key;
  const { port } = server.address() as AddressInfo;
  const client = (apiKey: string) =>
    new InteractionsClient({ apiKey, baseUrl: `http://127.0.0.1:${port}/v1` });
  const request = { model: "gemini-4-neon", input: "Say hello." };

  expect((await client("good").create(request)).status).toBe("completed");
  const events: string[] = [];
  for await (const event of client("good").stream(request)) events.push(event.event_type);
  expect(events.at(-1)).toBe("interaction.completed");
  const file = { bytes: new Uint8Array([1, 2]), mime: "image/png" };
  expect(await client("good").withUploadedFiles([file], undefined, async ([uri]) => uri)).toMatch(
    "files/1",
  );

  await expect(client("forged").create(request)).rejects.toMatchObject({ status: 401 });
  balance = 0;
  await expect(client("good").create(request)).rejects.toMatchObject({ status: 402 });
});

test.each<[string, string | undefined]>([
  ["/v1/interactions?alt=sse", "/v1beta/interactions?alt=sse"],
  ["/v1beta/models/gemini-4-neon:countTokens", "/v1beta/models/gemini-4-neon:countTokens"],
  ["/upload/v1/files", "/upload/v1beta/files"],
  ["/v1/models/../tunedModels", undefined],
  ["/v1/cachedContents", undefined],
  ["//elsewhere.example/v1/models", undefined],
])("%s is asked of the Gemini API as %s", (path, asked) => {
  expect(relayedPath(path)).toBe(asked);
});
