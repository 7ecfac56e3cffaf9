import { createServer, type RequestListener } from "node:http";
import { gzipSync } from "node:zlib";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { expect, onTestFinished, test } from "vitest";
import { createPublicWeb } from "./public-web.ts";

async function openSite(listener: RequestListener) {
  const server = createServer(listener);
  const port = await listenOnLoopback(server);
  onTestFinished(() => closeServer(server));
  return `http://127.0.0.1:${port}`;
}

const maximumBytes = 1_000;

test.each([
  "http://127.0.0.1:1/",
  "http://[::1]/",
  "http://2130706433/",
  "http://localhost/",
  "http://printer/",
  "http://169.254.169.254/latest/meta-data",
  "file:///etc/passwd",
  "http://user:password@example.org/",
])("%s is not read", async (address) => {
  await expect(createPublicWeb().read(address, { maximumBytes })).rejects.toThrow("not public");
});

test("a public name that leads to this computer is not read, nor is a redirect to it", async () => {
  const site = await openSite((_request, response) => response.end("secret"));
  const named = site.replace("127.0.0.1", "localhost");
  const names = createPublicWeb({ isPublic: (address) => address.startsWith(named) });
  await expect(names.read(`${named}/`, { maximumBytes })).rejects.toThrow("not public");

  const outside = await openSite((_request, response) =>
    response.writeHead(302, { location: `${site}/` }).end(),
  );
  const web = createPublicWeb({ isPublic: (address) => address.startsWith(outside) });
  await expect(web.read(`${outside}/`, { maximumBytes })).rejects.toThrow("not public");
});

test.each<[string, RequestListener, string, number?]>([
  [
    "redirects without end",
    (_request, response) => response.writeHead(302, { location: "/" }).end(),
    "on and on",
  ],
  [
    "a small answer that unpacks to a large one",
    (_request, response) => {
      const body = gzipSync(Buffer.alloc(20_000_000));
      response.writeHead(200, { "content-encoding": "gzip" }).end(body);
    },
    "too large",
  ],
  ["a refusal", (_request, response) => response.writeHead(403).end(), "403"],
  [
    "an unknown packing",
    (_request, response) => response.writeHead(200, { "content-encoding": "x" }).end("a"),
    "unknown way",
  ],
  ["silence", () => undefined, "time was up", 50],
])("%s ends in a failure", async (_what, listener, message, timeoutMs) => {
  const site = await openSite(listener);
  const web = createPublicWeb({ isPublic: () => true });
  const reading = web.read(`${site}/`, { maximumBytes, timeoutMs });
  await expect(reading).rejects.toThrow(message);
});

test("an answer comes unpacked, with the address where it lay", async () => {
  const site = await openSite(({ url }, response) => {
    if (url === "/") response.writeHead(301, { location: "page" }).end();
    else
      response
        .writeHead(200, { "content-encoding": "gzip", "content-type": "text/html" })
        .end(gzipSync("a".repeat(1_200)));
  });
  const web = createPublicWeb({ isPublic: () => true });
  const { address, type, bytes, isCut } = await web.read(`${site}/`, {
    maximumBytes,
    mayCut: true,
  });
  expect({ address, type, length: bytes.length, isCut }).toEqual({
    address: `${site}/page`,
    type: "text/html",
    length: maximumBytes,
    isCut: true,
  });
});

test("a site that first sets a cookie is read, and nobody else is told of it", async () => {
  const other = await openSite(({ headers }, response) => response.end(headers.cookie ?? "none"));
  const site = await openSite(({ url, headers }, response) => {
    const isKnown = headers.cookie === "seen=1; b=2";
    const location = url === "/away" ? other.replace("127.0.0.1", "localhost") : String(url);
    if (isKnown && url === "/") response.end("page");
    else response.writeHead(302, { location, "set-cookie": ["seen=1; Path=/", "b=2"] }).end();
  });
  const web = createPublicWeb({ isPublic: () => true });
  const read = async (url: string) => String((await web.read(url, { maximumBytes })).bytes);
  expect(await read(`${site}/`)).toBe("page");
  expect(await read(`${site}/away`)).toBe("none");
});
