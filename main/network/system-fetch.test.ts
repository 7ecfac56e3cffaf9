import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, test, vi } from "vitest";
import { type Fetch, type ManualFetch, shellManualFetch, systemFetch } from "./system-fetch.ts";

function client(name: string) {
  return vi.fn<Fetch>(async () => new Response(name));
}

async function route(input: string | URL | Request, init?: RequestInit): Promise<string> {
  const manual = vi.fn<ManualFetch>(async () => new Response("manual"));
  const response = await systemFetch(client("direct"), client("shell"), manual)(input, init);
  return response.text();
}

test.each<[string, RequestInit, string]>([
  ["http://LOCALHOST:4000/", {}, "direct"],
  ["http://[::1]/", {}, "direct"],
  ["https://127.8.9.1/", {}, "direct"],
  ["no address", {}, "direct"],
  ["data:,x", {}, "direct"],
  ["http://0.0.0.0/", {}, "shell"],
  ["https://127.0.0.1.example.org/", {}, "shell"],
  ["https://example.org/", { redirect: "follow" }, "shell"],
  ["https://example.org/", { redirect: "manual" }, "manual"],
  ["https://example.org/", { redirect: "manual", method: "head" }, "manual"],
  ["https://example.org/", { redirect: "manual", method: "POST" }, "shell"],
])("%s with %j goes the %s way", async (address, init, way) => {
  expect(await route(address, init)).toBe(way);
});

test("a request object is routed by what it holds, and options given beside it come first", async () => {
  const request = new Request("https://example.org/", { redirect: "manual" });
  expect(await route(request)).toBe("manual");
  expect(await route(request, { redirect: "error" })).toBe("shell");
});

const closers: (() => void)[] = [];
afterEach(() => closers.splice(0).forEach((close) => close()));

async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, "127.0.0.1");
  closers.push(() => server.close().closeAllConnections());
  await new Promise((resolve) => server.once("listening", resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/start`;
}

test("a redirect comes back with its whole target and nothing else, and isn't followed", async () => {
  const visited: (string | undefined)[] = [];
  const address = await serve((request, response) => {
    visited.push(request.url);
    response.writeHead(302, { location: "/next", "set-cookie": "a=1" }).end("moved");
  });
  const response = await shellManualFetch(fetch, address);
  expect([response.status, response.url]).toEqual([302, address]);
  expect([...response.headers]).toEqual([["location", new URL("/next", address).href]]);
  expect(await response.text()).toBe("");
  expect(visited).toEqual(["/start"]);
});

test("cancelling an answer that is still coming fails its body with the reason", async () => {
  const caller = new AbortController();
  const address = await serve((_request, response) => response.write("first"));
  const response = await shellManualFetch(fetch, address, { signal: caller.signal });
  const body = response.text();
  caller.abort(new Error("No longer wanted."));
  await expect(body).rejects.toThrow("No longer wanted.");
});
