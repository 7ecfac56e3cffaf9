const maximumHosts = 500;
const maximumTextLength = 16_000;

/** Sites that the browser shield leaves alone, each once, from what users type and older files hold. */
export function normalizeShieldExemptHosts(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const hosts = new Set<string>();
  for (const item of value) {
    const host = normalizeShieldHost(item);
    if (host !== null) hosts.add(host);
    if (hosts.size === maximumHosts) break;
  }
  return [...hosts];
}

/** The host of an address or of a bare host name, without a leading "www.". */
export function normalizeShieldHost(value: unknown): string | null {
  const host = extractHostname(value);
  return host?.replace(/^www\.(?=.)/, "") ?? null;
}

function extractHostname(value: unknown): string | null {
  const text = typeof value === "string" ? value.trim() : "";
  if (text === "" || text.length > maximumTextLength) return null;
  const isBareHost = /^(?:[a-z\d.-]+|\[[\da-f:]+\])$/i.test(text);
  if (!isBareHost && !/^https?:\/\//i.test(text)) return null;
  const address = isBareHost ? `https://${text}` : text;
  if (!URL.canParse(address)) return null;
  return new URL(address).hostname.toLowerCase().replace(/\.+$/, "") || null;
}
