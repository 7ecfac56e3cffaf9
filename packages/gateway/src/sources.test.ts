import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createSourceReader, fetchSourceTitle, resolveRedirectUrl } from "./sources.ts";

const latinTitle = Buffer.from("<title>Caf\u00e9</title>", "latin1");
const pages: Record<string, { type?: string; body?: string | Buffer; location?: string }> = {
  "/page": { body: "<html><title lang=en>\n Fish &amp; chips &#8211; &#x41;\n</title>" },
  "/latin": { type: "text/html; charset=iso-8859-1", body: latinTitle },
  "/long": { body: `<title>${"x".repeat(400)}</title>` },
  "/late": { body: `${" ".repeat(600 * 1024)}<title>Too late</title>` },
  "/open": { body: "<title".repeat(90_000) },
  "/picture": { type: "image/png", body: "<title>None</title>" },
  "/moved": { location: "/page" },
  "/circle": { location: "/circle" },
  "/private": { location: "http://localhost/private" },
};

let server: Server;
let origin: string;
beforeAll(async () => {
  server = createServer((request, response) => {
    const { type = "text/html", body, location } = pages[request.url ?? ""] ?? {};
    response.writeHead(location ? 302 : 200, {
      "content-type": type,
      ...(location && { location }),
    });
    response.end(body);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => new Promise((resolve) => server.close(resolve)));

const reader = createSourceReader((address) => address.startsWith("http://127.0.0.1"));

test.each([
  ["/page", "Fish & chips – A"],
  ["/moved", "Fish & chips – A"],
  ["/latin", "Café"],
  ["/long", "x".repeat(300)],
  ["/late", undefined],
  ["/open", undefined],
  ["/picture", undefined],
  ["/circle", undefined],
  ["/private", undefined],
])("the title of %s is %s", async (path, title) => {
  expect(await reader.fetchSourceTitle(origin + path)).toBe(title);
});

test("a link is told apart from where it leads", async () => {
  const resolve = (path: string) => reader.resolveRedirectUrl(origin + path, 1000);
  expect(await resolve("/moved")).toBe(`${origin}/page`);
  expect(await resolve("/page")).toBe(`${origin}/page`);
});

test("private addresses are never asked, nor names that lead to them", async () => {
  const byName = createSourceReader((address) => new URL(address).hostname === "localhost");
  const asked = await Promise.all([
    fetchSourceTitle(`${origin}/page`),
    byName.fetchSourceTitle(`${origin.replace("127.0.0.1", "localhost")}/page`),
    resolveRedirectUrl(`${origin}/moved`, 1000),
  ]);
  expect(asked).toEqual([undefined, undefined, `${origin}/moved`]);
});
