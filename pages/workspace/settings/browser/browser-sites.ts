import {
  BROWSER_ACCOUNT_PLATFORMS,
  browserAccountPlatform,
} from "@zundra/protocol/browser-accounts";
import type { BrowserAccount } from "@zundra/protocol/records/browser";
import type { WorkspaceApi } from "../../store/workspace-api.ts";

type BrowserApi = NonNullable<WorkspaceApi["browser"]>;

/** What the built-in browser keeps, as it was read last. */
export interface BrowserData {
  sites: readonly { domain: string }[];
  accounts: readonly BrowserAccount[];
}

export interface BrowserReading {
  data: BrowserData;
  /** The sites could be read. */
  isWhole: boolean;
}

const read = new WeakMap<BrowserApi, BrowserData>();

export const cachedBrowserData = (api: BrowserApi): BrowserData | undefined => read.get(api);

/** Reads both lists at once. One that can't be read stays as it was. */
export async function readBrowserData(api: BrowserApi): Promise<BrowserReading> {
  const [sites, accounts] = await Promise.allSettled([api.sites?.(), api.accounts?.()]);
  const before = read.get(api);
  const data = {
    sites: (sites.status === "fulfilled" && sites.value) || (before?.sites ?? []),
    accounts: (accounts.status === "fulfilled" && accounts.value) || (before?.accounts ?? []),
  };
  if (sites.status === "fulfilled" || accounts.status === "fulfilled") read.set(api, data);
  return { data, isWhole: sites.status === "fulfilled" };
}

/** So that the page has something to show at once. */
export function prefetchBrowserSettings(api: BrowserApi | undefined): void {
  if (api?.sites) void readBrowserData(api);
}

const hostName = /^(?:[a-z\d](?:[a-z\d-]*[a-z\d])?\.)*[a-z\d](?:[a-z\d-]*[a-z\d])?$/;

function normalizeSiteDomain(domain: string): string | undefined {
  const name = domain.trim().replace(/^\./, "").toLowerCase();
  return hostName.test(name) ? name : undefined;
}

export interface OtherSite {
  /** Without "www.". */
  domain: string;
  /** As they are kept. */
  domains: readonly string[];
}

/** Which of the known platforms keep something here, and which other sites. */
export function groupBrowserSites(sites: BrowserData["sites"]): {
  platforms: ReadonlySet<string>;
  others: readonly OtherSite[];
} {
  const domains = new Set(sites.flatMap(({ domain }) => normalizeSiteDomain(domain) ?? []));
  const platforms = new Set<string>();
  const others = new Map<string, string[]>();
  for (const domain of domains) {
    const platform = browserAccountPlatform(domain);
    const bare = domain.replace(/^www\.(?=.)/, "");
    if (platform) platforms.add(platform.id);
    else others.set(bare, [...(others.get(bare) ?? []), domain]);
  }
  return {
    platforms,
    others: [...others]
      .map(([domain, own]) => ({ domain, domains: own }))
      .toSorted((a, b) => a.domain.localeCompare(b.domain)),
  };
}

export const commonPlatforms = BROWSER_ACCOUNT_PLATFORMS.filter(({ common }) => common);
export const otherPlatforms = BROWSER_ACCOUNT_PLATFORMS.filter(({ common }) => !common);

/** What a site calls its user, in few letters. */
export const accountHandle = ({ username, email, name }: NonNullable<BrowserAccount["account"]>) =>
  username?.replace(/^@/, "") || email?.split("@")[0] || name || "";

/** A web address as somebody types it; nothing for what is none. */
export function parseSiteAddress(text: string): URL | undefined {
  const typed = text.trim();
  const address = /^[a-z]+:\/\//i.test(typed) ? typed : `https://${typed}`;
  if (!URL.canParse(address)) return undefined;
  const url = new URL(address);
  const isSite = /^https?:$/.test(url.protocol) && !url.username && !url.password && url.hostname;
  return isSite ? url : undefined;
}
