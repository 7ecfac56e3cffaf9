import { createServer, type RequestListener, type Server } from "node:http";
import {
  type AddressInfo,
  createServer as createTcpServer,
  type Server as TcpServer,
} from "node:net";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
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

test("a proxy is found however its variable is written", () => {
  const env = {
    https_proxy: "",
    HTTPS_PROXY: "http://me:100%/s#re@:@proxy.test:1",
    no_proxy: "::1",
  };
  const proxy = { host: "proxy.test", credentials: "me:100%/s#re@:", port: 1 };
  expect(proxyFor("https://a.test/", env)).toMatchObject(proxy);
  expect(proxyFor("https://[::1]/", env)).toBeUndefined();
});

afterEach(() => vi.unstubAllEnvs());

/** Starts both on ports of their own, and ends them with the test. */
async function listen(...servers: (Server | TcpServer)[]): Promise<number[]> {
  onTestFinished(() => {
    for (const server of servers) {
      server.close();
      if ("closeAllConnections" in server) server.closeAllConnections();
    }
  });
  return Promise.all(
    servers.map(async (server) => {
      await new Promise<void>((resolve) => server.listen(0, "::", resolve));
      return (server.address() as AddressInfo).port;
    }),
  );
}

test("the proxy fetches plain pages itself and tunnels the others, and a refusal is an error", async () => {
  const asked: string[] = [];
  const answer: RequestListener = ({ url, headers }, response) => {
    asked.push(`${url} ${headers.host} ${headers["proxy-authorization"]}`);
    response.end("page");
  };
  const proxy = createServer(answer).on("connect", ({ url }, socket) => {
    asked.push(`tunnel to ${url}`);
    if (url?.startsWith("refused")) {
      socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
      return;
    }
    socket.write("HTTP/1.1 200 Connected\r\n\r\n");
    socket.once("data", ([first]: Buffer) => {
      asked.push(`TLS record ${first}`);
      socket.end();
    });
  });
  const [port] = await listen(proxy);
  vi.stubEnv("http_proxy", `http://me:secret@[::1]:${port}`);
  vi.stubEnv("https_proxy", `http://[::1]:${port}`);
  vi.stubEnv("no_proxy", "");

  const network = createNetwork();
  const response = await network.fetch("http://far.test/page?a=b", { headers: { a: "b" } });
  expect(await response.text()).toBe("page");
  await expect(network.fetch("https://far.test/")).rejects.toThrow("fetch failed");
  await expect(network.fetch("https://refused.test/")).rejects.toThrow("fetch failed");
  await expect(network.fetch("https://[::2]/")).rejects.toThrow("fetch failed");
  expect(asked).toEqual([
    `http://far.test/page?a=b far.test Basic ${btoa("me:secret")}`,
    "tunnel to far.test:443",
    "TLS record 22",
    "tunnel to refused.test:443",
    "tunnel to [::2]:443",
    "TLS record 22",
  ]);
  expect(await network.resolveProxy("http://far.test/")).toBe(`PROXY [::1]:${port}`);
  expect(await network.resolveProxy("ftp://far.test/")).toBe("DIRECT");
});

test("a SOCKS proxy gets the login and the target's name, and a page comes through", async () => {
  const heard: string[] = [];
  // Its way to login, the login taken, the way open from a named place, the page.
  const answers = ["0502", "0100", "0500000304686f6d650050"].map((hex) => Buffer.from(hex, "hex"));
  answers.push(Buffer.from("HTTP/1.1 200 OK\r\ncontent-length: 4\r\n\r\npage"));
  const proxy = createTcpServer((socket) => {
    socket.on("data", (bytes) => {
      heard.push(bytes.toString("latin1"));
      const answer = answers.shift() ?? Buffer.alloc(0);
      socket.write(answer.subarray(0, 1));
      // Half an answer is none yet.
      setTimeout(() => socket.write(answer.subarray(1)), 1);
    });
  });
  const [port] = await listen(proxy);
  vi.stubEnv("http_proxy", "");
  vi.stubEnv("all_proxy", `socks5://me:a:b@127.0.0.1:${port}`);
  const response = await createNetwork().fetch("http://far.test/");
  expect(await response.text()).toBe("page");
  expect(heard.slice(0, 3)).toEqual([
    "\x05\x02\x00\x02",
    "\x01\x02me\x03a:b",
    "\x05\x01\x00\x03\x08far.test\x00\x50",
  ]);
});

test("a proxy that never answers is given up", async () => {
  const [port] = await listen(createServer().on("connect", () => {}));
  vi.stubEnv("https_proxy", `http://127.0.0.1:${port}`);
  const failure = createNetwork({ connectLimit: 50 }).fetch("https://far.test/");
  await expect(failure).rejects.toMatchObject({ cause: { message: /in time/ } });
});
