import { connect } from "node:net";

/** Whether an address is this computer's own, as it stands there: no name is looked up. */
export function isLoopbackUrl({ hostname }: URL): boolean {
  const host = withoutBrackets(hostname).toLowerCase();
  return host === "localhost" || host === "::1" || /^127(?:\.\d{1,3}){3}$/.test(host);
}

export interface LoopbackEndpoint {
  host: string;
  port: number;
}

/** The place on this computer that a proxy variable names. A proxy elsewhere gives `null`. */
export function parseLoopbackProxyEndpoint(value: string): LoopbackEndpoint | null {
  const text = value.trim();
  const address = /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `http://${text}`;
  if (text === "" || !URL.canParse(address)) return null;
  const url = new URL(address);
  const port = url.port === "" ? defaultPort(url.protocol) : Number(url.port);
  return isLoopbackUrl(url) && port > 0 ? { host: withoutBrackets(url.hostname), port } : null;
}

function defaultPort(protocol: string): number {
  if (protocol === "https:") return 443;
  if (protocol === "http:") return 80;
  return protocol.startsWith("socks") ? 1080 : 0;
}

/** Whether anybody listens there. Never fails. */
export function isLoopbackEndpointReachable(
  { host, port }: LoopbackEndpoint,
  timeoutMs = 250,
): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({
      host,
      port,
      autoSelectFamily: true,
      autoSelectFamilyAttemptTimeout: Math.min(100, timeoutMs),
    });
    const finish = (reachable: boolean) => {
      clearTimeout(timer);
      socket.destroy();
      resolve(reachable);
    };
    const timer = setTimeout(finish, timeoutMs, false).unref();
    socket.once("connect", () => finish(true)).once("error", () => finish(false));
  });
}

function withoutBrackets(hostname: string): string {
  return hostname.replace(/^\[|\]$/g, "");
}
