import { request as httpRequest } from "node:http";
import { request as httpsRequest } from "node:https";
import { connect as connectSocket, isIP, type Socket } from "node:net";
import { connect as connectTls } from "node:tls";
import { type ConnectOrigin, createFetchAgent, type Dispatcher } from "./fetch-agent.ts";
import type { ShellNetwork } from "../desktop-shell.ts";
import { authorizationOf, proxyFor, type Proxy } from "./proxies.ts";
import { openSocksTunnel } from "./socks-tunnel.ts";

/** How long a connection may take to come about, in milliseconds. */
const usualLimit = 20_000;

const withoutBrackets = (host: string) => host.replace(/^\[|\]$/g, "");

/** Opens a way through the proxy to the target's own port. */
function openTunnel(proxy: Proxy, target: string, signal: AbortSignal): Promise<Socket> {
  const { kind, host, port } = proxy;
  const request = kind === "HTTPS" ? httpsRequest : httpRequest;
  return new Promise((resolve, reject) => {
    const tunnel = request({
      host: withoutBrackets(host),
      port,
      method: "CONNECT",
      path: target,
      headers: { host: target, ...authorizationOf(proxy) },
      signal,
    });
    tunnel.on("connect", ({ statusCode }, socket: Socket) => {
      if (statusCode === 200) resolve(socket);
      else {
        socket.destroy();
        reject(new Error(`The proxy ${host}:${port} refused with status ${statusCode}.`));
      }
    });
    tunnel.on("response", ({ statusCode }) =>
      reject(new Error(`The proxy ${host}:${port} refused with status ${statusCode}.`)),
    );
    tunnel.on("error", reject);
    tunnel.end();
  });
}

async function open(
  { protocol, hostname, port }: ConnectOrigin,
  signal: AbortSignal,
): Promise<Socket> {
  const isSecure = protocol === "https:";
  const usedPort = Number(port) || (isSecure ? 443 : 80);
  const host = withoutBrackets(hostname);
  const target = `${host.includes(":") ? `[${host}]` : host}:${usedPort}`;
  const proxy = proxyFor(`${protocol}//${target}`, process.env);
  const tunnel =
    proxy?.kind === "SOCKS5"
      ? openSocksTunnel(proxy, host, usedPort, signal)
      : proxy && openTunnel(proxy, target, signal);
  const socket = tunnel ? await tunnel : connectSocket(usedPort, host);
  const outer = isSecure
    ? connectTls({ socket, host, servername: isIP(host) ? "" : host, ALPNProtocols: ["http/1.1"] })
    : socket;
  if (proxy && !isSecure) return socket;
  return new Promise((resolve, reject) => {
    const giveUp = () => outer.destroy(new Error("The connection was given up."));
    signal.addEventListener("abort", giveUp);
    outer.once(isSecure ? "secureConnect" : "connect", () => resolve(outer));
    outer.once("error", reject);
  });
}

async function openInTime(origin: ConnectOrigin, limit: number): Promise<Socket> {
  const giveUp = new AbortController();
  const timer = setTimeout(() => giveUp.abort(), limit);
  try {
    return await open(origin, giveUp.signal);
  } catch (error) {
    if (!giveUp.signal.aborted) throw error;
    throw new Error(`${origin.hostname} could not be reached in time.`, { cause: error });
  } finally {
    clearTimeout(timer);
  }
}

/** Node's client looks at no proxies, but lets us choose the way of its requests. */
function createProxyDispatcher(connectLimit: number): Dispatcher {
  const direct = createFetchAgent();
  const tunnels = createFetchAgent((origin, connected) => {
    openInTime(origin, connectLimit).then(
      (socket) => connected(null, socket),
      (error: Error) => connected(error, null),
    );
  });
  return {
    dispatch(options, handler) {
      const address = new URL(options.path, options.origin);
      const proxy = address.protocol === "http:" && proxyFor(address, process.env);
      if (!proxy || proxy.kind === "SOCKS5") return tunnels.dispatch(options, handler);
      // Many proxies let nobody through to other ports than 443, but fetch plain pages themselves.
      const scheme = proxy.kind === "HTTPS" ? "https" : "http";
      const headers = { ...options.headers, host: address.host, ...authorizationOf(proxy) };
      const origin = `${scheme}://${proxy.host}:${proxy.port}`;
      return direct.dispatch({ ...options, origin, path: address.href, headers }, handler);
    },
  };
}

/** On Linux the environment names the system's proxies; elsewhere it is the only one we can read. */
export function createNetwork({ connectLimit = usualLimit } = {}): ShellNetwork {
  // The program may put its own client in the place of the global one, built on this.
  const direct = globalThis.fetch;
  let dispatcher: Dispatcher | undefined;
  return {
    async fetch(input, init) {
      const address = input instanceof Request ? input.url : String(input);
      if (!URL.canParse(address) || !proxyFor(address, process.env)) return direct(input, init);
      dispatcher ??= createProxyDispatcher(connectLimit);
      return direct(input, { ...init, dispatcher } as RequestInit);
    },
    async resolveProxy(address) {
      const proxy = proxyFor(address, process.env);
      return proxy ? `${proxy.kind} ${proxy.host}:${proxy.port}` : "DIRECT";
    },
  };
}
