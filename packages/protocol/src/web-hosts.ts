/** What the built-in browser knows of the hosts of pages. */

const maximumTextLength = 16_000;

/** YouTube itself, its short links, and its players without cookies. */
export const youtubeDomains = ["youtube.com", "youtu.be", "youtube-nocookie.com"] as const;

/** The host that an address or a bare name tells, or nothing. */
export function extractHostname(value: unknown): string | null {
  const text = typeof value === "string" ? value.trim() : "";
  if (text === "" || text.length > maximumTextLength) return null;
  const isBareHost = /^(?:[a-z\d.-]+|\[[\da-f:]+\])$/i.test(text);
  if (!isBareHost && !/^https?:\/\//i.test(text)) return null;
  const address = isBareHost ? `https://${text}` : text;
  if (!URL.canParse(address)) return null;
  return withoutDots(new URL(address).hostname.toLowerCase()) || null;
}

/** The host without a leading "www.". */
export function siteHost(value: unknown): string | null {
  return extractHostname(value)?.replace(/^www\.(?=.)/, "") ?? null;
}

/** Whether the host is one of the domains, or lies below one. */
export const matchesDomainList = (host: string, domains: Iterable<string>): boolean =>
  Array.from(domains).some((domain) => host === domain || host.endsWith(`.${domain}`));

/** Whether a page comes from this computer. */
export function isLoopbackHost(value: string): boolean {
  const host = withoutDots(value.toLowerCase());
  return loopbackHosts.has(host) || host.endsWith(".localhost");
}

const loopbackHosts = new Set(["localhost", "127.0.0.1", "0.0.0.0", "[::1]", "::1"]);

export function isYouTubeHost(value: unknown): boolean {
  const host = extractHostname(value);
  return host !== null && matchesDomainList(host, youtubeDomains);
}

const withoutDots = (host: string) => host.replace(/\.+$/, "");
