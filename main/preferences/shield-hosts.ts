import { siteHost } from "@zundra/protocol/web-hosts";

const maximumHosts = 500;

/** Sites that the browser shield leaves alone, each once, from what users type and older files hold. */
export function normalizeShieldExemptHosts(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const hosts = new Set<string>();
  for (const item of value) {
    const host = siteHost(item);
    if (host !== null) hosts.add(host);
    if (hosts.size === maximumHosts) break;
  }
  return [...hosts];
}
