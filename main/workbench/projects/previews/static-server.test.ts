import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer, request as ask, type Server } from "node:http";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { onceOpeningAddress, openingAddress, previewCookie } from "./preview-door.ts";
import { listenPreviewServer, previewPathSegments, rangeFor } from "./request-rules.ts";
import { createStaticServer } from "./static-server.ts";

const pages = "https://pages.test";
const folder = realpathSync(mkdtempSync(join(tmpdir(), "zundra-static-")));
const key = "key";
let isOffline = false;
let server: Server;
let port: number;

beforeAll(async () => {
  const files = {
    "index.html": "<p>home",
    "a b/\u200fדף.html": "<p>named",
    "a b/index.htm": "<p>inner",
    "app.js": "0123456789",
    "large.bin": "x".repeat(300_000),
    "notes.md": "",
    ".env": "",
    "node_modules/a.js": "",
    "secrets.json": "",
    "empty/x.txt": "",
  };
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  symlinkSync("app.js", join(folder, "link.js"));
  server = createStaticServer(folder, { framedBy: [pages], key, isOffline: () => isOffline });
  port = await listenPreviewServer(server);
});

afterAll(async () => {
  await closeServer(server);
  rmSync(folder, { recursive: true });
});

interface Answer {
  status: number | undefined;
  headers: Record<string, unknown>;
  body: string;
}

const send = (path: string, headers: Record<string, string> = {}, method = "GET") =>
  new Promise<Answer>((resolve, reject) => {
    const known = { Cookie: previewCookie(key, port), ...headers };
    const asked = ask({ host: "127.0.0.1", port, path, headers: known, method, agent: false });
    asked.on("error", reject).on("response", (response) => {
      let body = "";
      response.setEncoding("utf8").on("data", (text: string) => (body += text));
      response.on("end", () =>
        resolve({ status: response.statusCode, headers: response.headers, body }),
      );
    });
    asked.end();
  });

test.each([
  ["/", 200, "<p>home"],
  ["/?x=%", 200, "<p>home"],
  ["/a%20b", 308, ""],
  ["/a%20b/", 200, "<p>inner"],
  [`/a%20b/${encodeURIComponent("\u200fדף.html")}`, 200, "<p>named"],
  ["/empty/", 404, ""],
  ["/link.js", 404, ""],
  ["/notes.md", 404, ""],
  ["/.env", 404, ""],
  ["/node_modules/a.js", 404, ""],
  ["/secrets.json", 404, ""],
  ["/%2e%2e/app.js", 404, ""],
  ["/%252e%252e/app.js", 404, ""],
  ["//app.js", 404, ""],
  ["/%", 404, ""],
])("%s is answered with %i", async (path, status, body) => {
  expect(await send(path)).toMatchObject({ status, body });
});

test("a folder is led to with its slash and what was asked of it", async () => {
  expect((await send("/a%20b?level=2")).headers.location).toBe("/a%20b/?level=2");
});

const frame = { "Sec-Fetch-Site": "cross-site", "Sec-Fetch-Dest": "iframe" };

test.each([
  ["another name of this computer", { Host: "localhost" }, 403],
  ["another site", { Origin: "http://127.0.0.1:1" }, 403],
  ["a site's picture", { "Sec-Fetch-Site": "same-site" }, 403],
  ["a frame of a site", { ...frame, Referer: "https://site.test/" }, 403],
  ["a script of our page", { "Sec-Fetch-Site": "cross-site", Referer: `${pages}/` }, 403],
  ["a frame of our page", { ...frame, Referer: `${pages}/` }, 200],
  ["the user's browser", { "Sec-Fetch-Site": "none" }, 200],
])("%s gets its answer", async (_name, headers, status) => {
  expect((await send("/", headers)).status).toBe(status);
});

const stranger = { Cookie: "" };

test("nobody else on the computer reads a project: an address that the program opens brings a cookie", async () => {
  expect((await send("/app.js", stranger)).status).toBe(403);
  expect((await send("/app.js", { Cookie: previewCookie("other", port) })).status).toBe(403);
  for (const path of [openingAddress("/a%20b/", key), onceOpeningAddress("/a%20b/", key)]) {
    const { status, headers } = await send(path, stranger);
    expect({ status, to: headers.location }).toEqual({ status: 303, to: "/a%20b/" });
    const [cookie = ""] = String(headers["set-cookie"]).split(";");
    expect((await send("/app.js", { Cookie: `a=b; ${cookie}` })).status).toBe(200);
  }
  expect((await send(openingAddress("/", "other"), stranger)).status).toBe(403);
});

test("what another program is started with opens a project once", async () => {
  const path = onceOpeningAddress("/", key);
  expect((await send(path, stranger)).status).toBe(303);
  expect((await send(path, stranger)).status).toBe(403);
  expect((await send(path)).status).toBe(303);
});

test("a page that opened unasked may reach known libraries and nobody else", async () => {
  isOffline = true;
  onTestFinished(() => void (isOffline = false));
  const { headers } = await send("/");
  expect(headers["connection-allowlist"]).toContain('(response-origin "https://cdn.jsdelivr.net/');
});

test("parts of a file, its head alone, and other methods", async () => {
  const part = await send("/app.js", { Range: "bytes=2-4" });
  expect(part).toMatchObject({
    status: 206,
    body: "234",
    headers: { "content-range": "bytes 2-4/10", "content-length": "3" },
  });
  expect(await send("/app.js", { Range: "bytes=10-" })).toMatchObject({
    status: 416,
    headers: { "content-range": "bytes */10" },
  });
  for (const [path, length] of Object.entries({ "/app.js": "10", "/large.bin": "300000" })) {
    const head = await send(path, {}, "HEAD");
    expect(head).toMatchObject({ status: 200, body: "", headers: { "content-length": length } });
    expect((await send(path)).body).toHaveLength(Number(length));
  }
  expect(await send("/", {}, "POST")).toMatchObject({
    status: 405,
    headers: { allow: "GET, HEAD" },
  });
});

test.each([
  ["bytes=0-", 10, { first: 0, last: 9 }],
  ["bytes=-99", 10, { first: 0, last: 9 }],
  ["bytes=8-99", 10, { first: 8, last: 9 }],
  ["bytes=-0", 10, undefined],
  ["bytes=5-4", 10, undefined],
  ["bytes=0-1,3-4", 10, undefined],
  ["bytes=-", 10, undefined],
  ["bytes=0-", 0, undefined],
])("%s of %i bytes", (header, size, range) => {
  expect(rangeFor(header, size)).toEqual(range);
});

test.each([
  ["/@vite/client", true],
  ["/@id/__x00__virtual", true],
  ["/@fs/home/me/.cache/x.js", true],
  ["/node_modules/.vite/deps/react.js?v=1", true],
  ["/.vite/x.js", false],
  ["/node_modules/.git/config", false],
  ["/src/server.KEY", false],
])("a development server may be asked for %s: %s", (target, isAllowed) => {
  expect(previewPathSegments(target, true) !== undefined).toBe(isAllowed);
});

test("a port in use gives way to another", async () => {
  const other = createServer();
  const taken = await listenOnLoopback(other);
  const next = createServer();
  expect(await listenPreviewServer(next, taken)).not.toBe(taken);
  await Promise.all([closeServer(next), closeServer(other)]);
});
