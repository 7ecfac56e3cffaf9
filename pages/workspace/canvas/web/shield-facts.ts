import type { BrowserTabState } from "@zundra/protocol/records/browser";
import type { Preferences } from "@zundra/protocol/records/preferences";
import {
  extractHostname,
  isLoopbackHost,
  isYouTubeHost,
  matchesDomainList,
  siteHost,
  youtubeDomains,
} from "@zundra/protocol/web-hosts";

export interface WebHost {
  rawHost: string;
  /** As it is shown. */
  host: string;
  isLocal: boolean;
  isYouTube: boolean;
}

/** What the content blocker makes of an address. */
export function describeWebUrl(address: string): WebHost {
  const isWeb = /^\s*https?:\/\//i.test(address);
  const rawHost = (isWeb && extractHostname(address)) || "";
  const [mainSite, shortLinks] = youtubeDomains;
  const host = siteHost(rawHost) ?? "";
  return {
    rawHost,
    host: host === shortLinks ? mainSite : host,
    isLocal: isLoopbackHost(rawHost),
    isYouTube: isYouTubeHost(rawHost),
  };
}

/** Whether an entry of the user's list is about the page. */
function meansHost(entry: string, { rawHost, isYouTube }: WebHost): boolean {
  const site = siteHost(entry);
  if (!site || !rawHost) return false;
  return matchesDomainList(rawHost, [site]) || (isYouTube && site === youtubeDomains[0]);
}

export const isShieldExemptHost = (page: WebHost, exempt: readonly string[]): boolean =>
  exempt.some((entry) => meansHost(entry, page));

/** The list without what makes an exception of the page. */
export const withoutHost = (page: WebHost, exempt: readonly string[]): string[] =>
  exempt.filter((entry) => !meansHost(entry, page) && !(page.isYouTube && isYouTubeHost(entry)));

export interface ShieldFacts extends WebHost {
  isOn: boolean;
  isStrict: boolean;
  isExempt: boolean;
  /** It works on this page. */
  isActive: boolean;
  blocked: number;
}

type ShieldPreferences = Pick<
  Preferences,
  "browserShield" | "browserShieldYoutubeStrict" | "browserShieldExemptHosts"
>;

export function shieldFacts(
  { url, shield }: Pick<BrowserTabState, "url" | "shield">,
  preferences: Partial<ShieldPreferences>,
): ShieldFacts {
  const page = describeWebUrl(url);
  const isOn = preferences.browserShield !== false;
  const isExempt = isShieldExemptHost(page, preferences.browserShieldExemptHosts ?? []);
  const isActive = isOn && !isExempt && !page.isLocal;
  return {
    ...page,
    isOn,
    isStrict: preferences.browserShieldYoutubeStrict !== false,
    isExempt,
    isActive,
    blocked: isActive ? (shield?.blockedCount ?? 0) : 0,
  };
}
