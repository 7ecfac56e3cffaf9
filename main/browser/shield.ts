import type { BrowserTabState } from "@zundra/protocol/records/browser";
import {
  extractHostname,
  isLoopbackHost,
  isYouTubeHost,
  matchesDomainList,
  siteHost,
} from "@zundra/protocol/web-hosts";
import type { RequestKind } from "@zundra/shell/views";
import type { Fetch } from "../network/system-fetch.ts";
import type { FilterEngine, Verdict } from "./filter-engine.ts";
import {
  BASELINE_COSMETIC_CSS,
  GOOGLE_AUTH_HOSTS,
  YOUTUBE_SAFE_AD_CSS,
  YOUTUBE_SAFE_CORE_DOMAINS,
} from "./shield-rules.ts";
import youtubeSkipper from "./in-page/skip-adverts.ts?script";

/** What the user has chosen. */
export interface ShieldConfig {
  enabled: boolean;
  /** Sites that nothing is held back from. */
  exemptHosts: readonly string[];
  /** Also holds back what YouTube's player itself asks for. */
  youtubeStrict: boolean;
}

export interface ShieldRequest {
  url: string;
  kind: RequestKind;
  /** The tab's page, or else whoever asks. */
  pageAddress: string;
}

export interface ShieldOptions {
  /** Where lists are kept from one run to the next. */
  folder: string;
  fetch: Fetch;
  now?: () => number;
}

/** After a failure, such as without a network, in milliseconds. */
const retryAfter = 10 * 60 * 1000;

/** Keeps advertising, trackers and cookie banners out of the pages of the web. */
export class WebBrowserShield {
  readonly #options: ShieldOptions;
  #config: ShieldConfig = { enabled: true, exemptHosts: [], youtubeStrict: true };
  #engine: FilterEngine | undefined;
  #loading: Promise<void> | undefined;
  #nextLoad = 0;

  constructor(options: ShieldOptions) {
    this.#options = options;
  }

  get enabled(): boolean {
    return this.#config.enabled;
  }

  setConfig(config: ShieldConfig): void {
    this.#config = config;
  }

  /** Must be done before the first page opens. Programs without one never load the rules. */
  async prepare(): Promise<void> {
    if (!this.#engine) {
      const { getBaselineEngine } = await import("./filter-engine.ts");
      this.#engine ??= getBaselineEngine();
    }
    void this.warm();
  }

  /** Gets the full lists, at most once at a time. Until they are there, the engine of the moment holds. */
  warm(): Promise<void> {
    const { now = Date.now } = this.#options;
    if (now() < this.#nextLoad) return Promise.resolve();
    this.#loading ??= this.#load().finally(() => (this.#loading = undefined));
    return this.#loading;
  }

  isYouTube = (address: string): boolean => isYouTubeHost(address);

  isSiteExempt(address: string): boolean {
    const host = extractHostname(address);
    const { exemptHosts } = this.#config;
    if (host === null || exemptHosts.length === 0) return false;
    // Its players and short links are paused together with it.
    const isAllOfYouTube = exemptHosts.includes("youtube.com") && isYouTubeHost(host);
    return isAllOfYouTube || matchesDomainList(host, exemptHosts);
  }

  stateForUrl(address: string, blockedCount = 0): NonNullable<BrowserTabState["shield"]> {
    const { enabled, youtubeStrict } = this.#config;
    return {
      enabled,
      siteExempt: this.isSiteExempt(address),
      host: siteHost(address),
      blockedCount,
      youtubeStrict,
      isYouTube: isYouTubeHost(address),
      isLocal: isLoopbackHost(extractHostname(address) ?? ""),
    };
  }

  /** A page that the user goes to is never blocked, only what it brings along. */
  evaluateRequest({ url, kind, pageAddress }: ShieldRequest): Verdict {
    const host = extractHostname(url);
    const isLet =
      kind === "mainFrame" || !this.#engine || host === null || this.#spares(pageAddress);
    if (isLet || (this.#isSafeYouTube(pageAddress) && isYouTubeCore(host))) {
      return { blocked: false };
    }
    return this.#engine?.judge(url, pageAddress, kind) ?? { blocked: false };
  }

  /** Hides what was meant for advertising, and cookie banners. */
  cosmeticStylesForUrl(address: string): string {
    if (extractHostname(address) === null || this.#spares(address)) return "";
    if (this.#isSafeYouTube(address)) return YOUTUBE_SAFE_AD_CSS;
    const ofYouTube = isYouTubeHost(address) ? YOUTUBE_SAFE_AD_CSS : "";
    const { styles = "", mayHideAnywhere = true } = this.#engine?.stylesFor(address) ?? {};
    // Some sites break, or send their visitors away, where that is hidden: the lists know them.
    const ofAll = mayHideAnywhere ? BASELINE_COSMETIC_CSS : "";
    return [ofYouTube, ofAll, styles].filter(Boolean).join("\n");
  }

  /** For a world of its own in the page. */
  youtubeIsolatedSkipperForUrl(address: string): string {
    return isYouTubeHost(address) && !this.#spares(address) ? youtubeSkipper : "";
  }

  /** For the page's own world. What fails keeps none of the others. */
  mainWorldScriptletsForUrl(address: string): string {
    const isWanted = this.#config.youtubeStrict && isYouTubeHost(address);
    if (!isWanted || this.#spares(address)) return "";
    const scripts = this.#engine?.scriptsFor(address) ?? [];
    if (scripts.length === 0) return "";
    return `${scripts.map((script) => `try {\n${script}\n} catch {}`).join("\n;\n")}\n;void 0`;
  }

  /** Whether a page keeps all that it brings along. */
  #spares(pageAddress: string): boolean {
    const host = extractHostname(pageAddress);
    if (!this.#config.enabled) return true;
    if (host === null) return false;
    return isLoopbackHost(host) || GOOGLE_AUTH_HOSTS.has(host) || this.isSiteExempt(host);
  }

  #isSafeYouTube(pageAddress: string): boolean {
    return !this.#config.youtubeStrict && isYouTubeHost(pageAddress);
  }

  async #load(): Promise<void> {
    const { folder, fetch, now = Date.now } = this.#options;
    try {
      const { loadFilterLists } = await import("./filter-engine.ts");
      await loadFilterLists({ folder, fetch, now, use: (engine) => (this.#engine = engine) });
      this.#nextLoad = Infinity;
    } catch {
      this.#nextLoad = now() + retryAfter;
    }
  }
}

const isYouTubeCore = (host: string) => matchesDomainList(host, YOUTUBE_SAFE_CORE_DOMAINS);
