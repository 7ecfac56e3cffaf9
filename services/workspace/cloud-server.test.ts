import { request } from "node:http";
import type { AddressInfo } from "node:net";
import type { EntitlementSummary } from "@zundra/protocol/entitlements";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createZundraCloudServer } from "./cloud-server.ts";

const summary = { firebaseUid: "ada", credits: { balance: 5 } } as EntitlementSummary;
const updated: EntitlementSummary[] = [];
let key: string | null = null;

const server = createZundraCloudServer({
  readKey: () => key,
  verifyIdToken: async (token) => {
    if (token !== "good") throw new Error("forged");
    return { uid: "ada" };
  },
  entitlements: { ensureUser: async () => ({ summary }) },
  entitlementsUpdated: (next) => updated.push(next),
});

beforeEach(() => new Promise<void>((resolve) => void server.listen(0, "127.0.0.1", resolve)));
afterEach(() => new Promise((resolve) => server.close(resolve)));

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
