import { createServer } from "node:http";
import { connect, type AddressInfo } from "node:net";
import { afterEach, expect, test, vi } from "vitest";
import { createNetwork } from "./network.ts";
import { proxyFor } from "./proxies.ts";

const env = {
  http_proxy: "proxy.test:3128",
  HTTPS_PROXY: "https://user:p%40ss@[::1]",
  no_proxy: "localhost, .inside.test other.test:8080",
};

test.each([
  ["http://a.test/", { kind: "PROXY", host: "proxy.test", port: 3128 }],
  ["https://a.test/", { kind: "HTTPS", host: "[::1]", port: 443, credentials: "user:p@ss" }],
  ["https://localhost:3000/", undefined],
  ["https://a.inside.test/", undefined],
  ["http://other.test:8080/", undefined],
  ["http://other.test/", { kind: "PROXY", host: "proxy.test", port: 3128 }],
])("the environment names the way to %s", (address, proxy) => {
  expect(proxyFor(address, env)).toEqual(proxy);
  expect(proxyFor(address, {})).toBeUndefined();
});

afterEach(() => vi.unstubAllEnvs());

test("requests go through the proxy, and a refusal is an error", async () => {
  const site = createServer((request, response) => response.end(`${request.headers.host}`));
  const asked: string[] = [];
  const proxy = createServer().on("connect", (request, socket) => {
    asked.push(`${request.url} ${request.headers["proxy-authorization"]}`);
    if (request.url?.startsWith("refused")) {
      socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
      return;
    }
    const { port } = site.address() as AddressInfo;
    const target = connect(port, "127.0.0.1", () => {
      socket.write("HTTP/1.1 200 Connected\r\n\r\n");
      target.pipe(socket).pipe(target);
    });
  });
  for (const server of [site, proxy]) {
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  }
  const { port } = proxy.address() as AddressInfo;
  vi.stubEnv("http_proxy", `http://me:secret@127.0.0.1:${port}`);
  vi.stubEnv("no_proxy", "");

  const network = createNetwork();
  const response = await network.fetch("http://far.test/page");
  expect(await response.text()).toBe("far.test");
  await expect(network.fetch("http://refused.test/")).rejects.toThrow("fetch failed");
  expect(asked).toEqual([
    `far.test:80 Basic ${btoa("me:secret")}`,
    `refused.test:80 Basic ${btoa("me:secret")}`,
  ]);
  expect(await network.resolveProxy("http://far.test/")).toBe(`PROXY 127.0.0.1:${port}`);
  expect(await network.resolveProxy("ftp://far.test/")).toBe("DIRECT");
  for (const server of [site, proxy]) {
    server.closeAllConnections();
    server.close();
  }
});
