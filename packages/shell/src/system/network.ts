import { request as httpRequest } from "node:http";
import { request as httpsRequest } from "node:https";
import { connect as connectSocket, type Socket } from "node:net";
import { connect as connectTls } from "node:tls";
import type { ShellNetwork } from "../desktop-shell.ts";
import { proxyFor, type Proxy } from "./proxies.ts";

interface Origin {
  protocol: string;
  hostname: string;
  port: string;
}

type Connected = (error: Error | null, socket: Socket | null) => void;
type AgentClass = new (options: {
  connect: (origin: Origin, connected: Connected) => void;
}) => object;

/** Opens a way through the proxy to the target's own port. */
function openTunnel(proxy: Proxy, target: string): Promise<Socket> {
  const { kind, host, port, credentials } = proxy;
  if (kind === "SOCKS5") return Promise.reject(new Error("SOCKS proxies are not supported."));
  const request = kind === "HTTPS" ? httpsRequest : httpRequest;
  const authorization = credentials && `Basic ${Buffer.from(credentials).toString("base64")}`;
  return new Promise((resolve, reject) => {
    const tunnel = request({
      host,
      port,
      method: "CONNECT",
      path: target,
      headers: { host: target, ...(authorization && { "proxy-authorization": authorization }) },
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

async function open({ protocol, hostname, port }: Origin): Promise<Socket> {
  const isSecure = protocol === "https:";
  const usedPort = Number(port) || (isSecure ? 443 : 80);
  const host = hostname.replace(/^\[|\]$/g, "");
  const proxy = proxyFor(`${protocol}//${hostname}:${usedPort}`, process.env);
  const socket = proxy
    ? await openTunnel(proxy, `${hostname}:${usedPort}`)
    : connectSocket(usedPort, host);
  const outer = isSecure
    ? connectTls({ socket, servername: host, ALPNProtocols: ["http/1.1"] })
    : socket;
  if (proxy && !isSecure) return socket;
  return new Promise((resolve, reject) => {
    outer.once(isSecure ? "secureConnect" : "connect", () => resolve(outer));
    outer.once("error", reject);
  });
}

/** Node's client looks at no proxies, but lets us open its connections. */
function createProxyAgent(): object {
  // The client is loaded, and its agent with it, when one of its classes is first used.
  Response.json(null);
  const agent = (globalThis as Record<symbol, unknown>)[Symbol.for("undici.globalDispatcher.1")];
  const Agent = (agent as object).constructor as AgentClass;
  return new Agent({
    connect: (origin, connected) => {
      open(origin).then(
        (socket) => connected(null, socket),
        (error: Error) => connected(error, null),
      );
    },
  });
}

/** On Linux the environment names the system's proxies; elsewhere it is the only one we can read. */
export function createNetwork(): ShellNetwork {
  // The program may put its own client in the place of the global one, built on this.
  const direct = globalThis.fetch;
  let agent: object | undefined;
  return {
    fetch(input, init) {
      const address = input instanceof Request ? input.url : String(input);
      if (!URL.canParse(address) || !proxyFor(address, process.env)) return direct(input, init);
      agent ??= createProxyAgent();
      return direct(input, { ...init, dispatcher: agent } as RequestInit);
    },
    async resolveProxy(address) {
      const proxy = proxyFor(address, process.env);
      return proxy ? `${proxy.kind} ${proxy.host}:${proxy.port}` : "DIRECT";
    },
  };
}
