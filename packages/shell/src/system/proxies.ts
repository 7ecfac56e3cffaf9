type Environment = Readonly<Record<string, string | undefined>>;

export interface Proxy {
  /** As proxy scripts write it. */
  kind: "PROXY" | "HTTPS" | "SOCKS5";
  host: string;
  port: number;
  /** For the proxy itself, as `user:password`. */
  credentials?: string;
}

const kinds: Record<string, readonly [kind: Proxy["kind"], port: number]> = {
  "http:": ["PROXY", 80],
  "https:": ["HTTPS", 443],
  "socks:": ["SOCKS5", 1080],
  "socks5:": ["SOCKS5", 1080],
  "socks5h:": ["SOCKS5", 1080],
};

const read = (env: Environment, name: string) =>
  env[name.toLowerCase()]?.trim() || env[name.toUpperCase()]?.trim() || "";

/** A password may hold any character, as people write it. */
const proxyForm = /^([a-z][\w+.-]*:\/\/)?(?:(.*)@)?(.*)$/i;

/** People write passwords as they are, too. */
function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** What the proxy itself wants to know of its user. */
export function authorizationOf({ credentials }: Proxy): Record<string, string> {
  if (credentials === undefined) return {};
  return { "proxy-authorization": `Basic ${Buffer.from(credentials).toString("base64")}` };
}

/** Whether one entry of `no_proxy` covers the host: "*", "host", ".domain", "host:port". */
function covers(entry: string, host: string, port: string): boolean {
  if (entry === "*" || `[${entry}]` === host) return true;
  const [, name = "", entryPort] = /^(.*?)(?::(\d+))?$/.exec(entry.toLowerCase()) ?? [];
  const domain = name.replace(/^\*?\./, "");
  if (domain === "" || (entryPort !== undefined && entryPort !== port)) return false;
  return host === domain || host.endsWith(`.${domain}`);
}

/** The proxy that the environment names for an address; nothing where the way is direct. */
export function proxyFor(address: string | URL, env: Environment): Proxy | undefined {
  const { protocol, hostname, port } = new URL(address);
  const usedPort = port || (protocol === "https:" ? "443" : "80");
  const exceptions = read(env, "no_proxy").split(/[\s,]+/);
  if (exceptions.some((entry) => covers(entry, hostname.toLowerCase(), usedPort))) return undefined;

  const value = read(env, protocol.replace(":", "_proxy")) || read(env, "all_proxy");
  const [, scheme = "http://", login = "", place = ""] = proxyForm.exec(value) ?? [];
  if (!place || !URL.canParse(scheme + place)) return undefined;
  const proxy = new URL(scheme + place);
  const [kind, usualPort] = kinds[proxy.protocol] ?? [];
  if (!kind || !usualPort) return undefined;
  const [user = "", ...password] = login.split(":");
  const credentials = [user, password.join(":")].map(decode).join(":");
  return {
    kind,
    host: proxy.hostname,
    port: Number(proxy.port) || usualPort,
    ...(user && { credentials }),
  };
}
