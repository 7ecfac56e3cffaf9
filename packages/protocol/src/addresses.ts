import { settings } from "./settings.ts";

export function parseAddress(address: unknown): URL | undefined {
  return typeof address === "string" && URL.canParse(address) ? new URL(address) : undefined;
}

/** Endings reserved for names of the own computer and network. */
const privateDomain = /(?:^|\.)(?:localhost|local|internal|home\.arpa)$/;

/** IPv4 networks that are not the public internet, as first address and length. */
const specialNetworks: readonly (readonly [first: string, bits: number])[] = [
  ["0.0.0.0", 8],
  ["10.0.0.0", 8],
  ["100.64.0.0", 10],
  ["127.0.0.0", 8],
  ["169.254.0.0", 16],
  ["172.16.0.0", 12],
  ["192.0.0.0", 24],
  ["192.0.2.0", 24],
  ["192.88.99.0", 24],
  ["192.168.0.0", 16],
  ["198.18.0.0", 15],
  ["198.51.100.0", 24],
  ["203.0.113.0", 24],
  ["224.0.0.0", 3],
];

const ipv4Number = (address: string) =>
  address.split(".").reduce((number, part) => number * 256 + Number(part), 0);

function isPublicIpv4(address: string): boolean {
  const number = ipv4Number(address);
  return !specialNetworks.some(([first, bits]) => {
    const size = 2 ** (32 - bits);
    return Math.floor(number / size) === Math.floor(ipv4Number(first) / size);
  });
}

/**
 * Of the IPv6 space only 2000::/3 is public; what it holds of tunnels, tests and examples isn't.
 */
function isPublicIpv6(address: string): boolean {
  const [first = 0, second = 0] = address
    .split(":")
    .map((part) => Number.parseInt(part || "0", 16));
  const isSpecial =
    (first === 0x2001 && (second < 0x200 || second === 0xdb8)) ||
    first === 0x2002 ||
    (first === 0x3fff && second < 0x1000);
  return first >= 0x2000 && first <= 0x3fff && !isSpecial;
}

/**
 * Whether `address` may be read on somebody else's behalf: a web page of the public internet. A
 * name can still lead to a private address, so whoever connects tests that one too, as
 * `http://<address>/`, at every redirect.
 */
export function isPublicReadUrl(address: unknown): boolean {
  const url = parseAddress(address);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return false;

  // The parser has already turned every spelling of an address into the usual one.
  const host = url.hostname.replace(/\.$/, "");
  if (host.startsWith("[")) return isPublicIpv6(host.slice(1, -1));
  if (/^[\d.]+$/.test(host)) return isPublicIpv4(host);
  return host.includes(".") && !privateDomain.test(host);
}

/**
 * Whether `address` lies on the host through which Google's search results lead to their sources.
 */
export function isGroundingRedirectHost(address: unknown): boolean {
  const host = settings.google.redirectHost;
  return host !== "" && parseAddress(address)?.hostname === host;
}

/**
 * The normal form of a link that stands for a search result's source; nothing for any other
 * address.
 */
export function groundingRedirectUrl(address: unknown): string | undefined {
  if (typeof address !== "string" || address.length > 16_000) return undefined;
  const url = parseAddress(address);
  const isRedirect =
    isGroundingRedirectHost(address) &&
    url?.protocol === "https:" &&
    !url.port &&
    !url.username &&
    !url.password &&
    url.pathname.startsWith("/grounding-api-redirect/");
  return isRedirect ? url.href : undefined;
}

export function isGroundingRedirectUrl(address: unknown): boolean {
  return groundingRedirectUrl(address) !== undefined;
}

/**
 * Cuts marks such as "[cite: 1, 3]", which point into a list that the reader doesn't have. Links
 * stay.
 */
export function withoutGroundingPointers(text: string): string {
  return text.replace(/ ?\[cite: ?\d+(?:, ?\d+)*\](?![[(:])/gi, "");
}
