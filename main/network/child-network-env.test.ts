import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  isNetworkEnvSnapshotStale,
  type Probe,
  proxyEnvFromRule,
  resolveEngineProxyEnv,
  sanitizeChildNetworkEnv,
} from "./child-network-env.ts";
import { isLoopbackEndpointReachable, parseLoopbackProxyEndpoint } from "./loopback.ts";

let folder: string;
let bundle: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-test-"));
  bundle = join(folder, "bundle.pem");
  writeFileSync(bundle, "certificates");
  writeFileSync(join(folder, "empty.pem"), "");
  mkdirSync(join(folder, "certificates"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const alive = (...ports: number[]) => vi.fn<Probe>(async ({ port }) => ports.includes(port));

test("certificates that can't be used are taken out, the others stay as they were written", async () => {
  const environment = {
    SSL_CERT_FILE: ` ${bundle} `,
    git_ssl_cainfo: bundle,
    PIP_CERT: join(folder, "empty.pem"),
    NODE_EXTRA_CA_CERTS: folder,
    CURL_CA_BUNDLE: " ",
    SSL_CERT_DIR: join(folder, "certificates"),
    ssl_cert_dir: bundle,
    NO_PROXY: "",
  };
  const snapshot = await sanitizeChildNetworkEnv(environment);
  expect(environment).toEqual({
    SSL_CERT_FILE: ` ${bundle} `,
    git_ssl_cainfo: bundle,
    SSL_CERT_DIR: join(folder, "certificates"),
    NO_PROXY: "",
  });
  expect(snapshot).toEqual({
    caFiles: [bundle],
    caDirs: [join(folder, "certificates")],
    loopbackProxies: [],
    removed: ["PIP_CERT", "NODE_EXTRA_CA_CERTS", "CURL_CA_BUNDLE", "ssl_cert_dir"],
  });
});

test("each proxy on this computer is asked once, and those that are silent are taken out", async () => {
  const environment = {
    HTTP_PROXY: "http://127.0.0.1:3128",
    https_proxy: "127.0.0.1:3128",
    HTTPS_PROXY: "http://localhost:9",
    ALL_PROXY: "http://proxy.example.org:8080",
    http_proxy: " ",
  };
  const probe = alive(3128);
  const { loopbackProxies, removed } = await sanitizeChildNetworkEnv(environment, { probe });
  expect(Object.keys(environment)).toEqual(["HTTP_PROXY", "https_proxy", "ALL_PROXY"]);
  expect(removed).toEqual(["http_proxy", "HTTPS_PROXY"]);
  expect(loopbackProxies).toEqual([{ host: "127.0.0.1", port: 3128 }]);
  expect(probe).toHaveBeenCalledTimes(2);
});

test("a child's network is out of date once a certificate or its proxy has gone", async () => {
  const proxy = { host: "127.0.0.1", port: 3128 };
  const snapshot = { caFiles: [bundle], caDirs: [], loopbackProxies: [proxy], removed: [] };
  const isStale = (probe: Probe) => isNetworkEnvSnapshotStale(snapshot, { probe });
  expect(await isNetworkEnvSnapshotStale(null)).toBe(false);
  expect(await isStale(alive(3128))).toBe(false);
  expect(await isStale(alive())).toBe(true);
  rmSync(bundle);
  expect(await isStale(alive(3128))).toBe(true);
});

test.each([
  ["127.0.0.1", { host: "127.0.0.1", port: 80 }],
  ["https://LOCALHOST", { host: "localhost", port: 443 }],
  ["socks5h://[::1]", { host: "::1", port: 1080 }],
  ["user:pass@127.0.0.1:8080", { host: "127.0.0.1", port: 8080 }],
  ["http://127.0.0.1:0", null],
  ["http://proxy.example.org:8080", null],
  ["http://", null],
  [" ", null],
])("the proxy %j lies at %j on this computer", (value, endpoint) => {
  expect(parseLoopbackProxyEndpoint(value)).toEqual(endpoint);
});

test("an endpoint is reachable while somebody listens there", async () => {
  const server = createServer().listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  const endpoint = { host: "localhost", port: (server.address() as AddressInfo).port };
  expect(await isLoopbackEndpointReachable(endpoint)).toBe(true);
  await new Promise((resolve) => server.close(resolve));
  expect(await isLoopbackEndpointReachable(endpoint)).toBe(false);
});

test.each([
  ["PROXY 127.0.0.1:8080; DIRECT", "http://127.0.0.1:8080"],
  [" https [fe80::1]:443", "https://[fe80::1]:443"],
  ["DIRECT; PROXY 127.0.0.1:8080", undefined],
  ["SOCKS5 127.0.0.1:1080", undefined],
  ["PROXY proxy.example.org", undefined],
  ["PROXY a:1/path", undefined],
  ["", undefined],
])("the rule %j gives children the proxy %s", (rule, address) => {
  const names = address ? ["HTTP_PROXY", "HTTPS_PROXY", "http_proxy", "https_proxy"] : [];
  expect(proxyEnvFromRule(rule)).toEqual(Object.fromEntries(names.map((name) => [name, address])));
});

const rule = async () => "PROXY proxy.example.org:8080";

const added = async (base: Record<string, string>, resolveRule = rule) =>
  (await resolveEngineProxyEnv(base, resolveRule, { probe: alive(3128) })).https_proxy;

test("the system's proxy is for agents only when the user has set none that works", async () => {
  expect(await added({ HTTPS_PROXY: "http://127.0.0.1:3128" })).toBeUndefined();
  const base = { HTTPS_PROXY: "http://127.0.0.1:9" };
  expect(await added(base)).toBe("http://proxy.example.org:8080");
  expect(base).toEqual({ HTTPS_PROXY: "http://127.0.0.1:9" });
  expect(await added({}, () => Promise.reject(new Error("No answer.")))).toBeUndefined();
});
