import {
  type AccountPlatform,
  BROWSER_ACCOUNT_PLATFORMS,
  browserAccountPlatform,
} from "@zundra/protocol/browser-accounts";
import type { BrowserAccount } from "@zundra/protocol/records/browser";
import { isLoopbackHost, matchesDomainList } from "@zundra/protocol/web-hosts";
import type { WebCookie, WebPage, WebSession, WebView } from "@zundra/shell/views";
import { withLimits } from "@zundra/system/limits";
import { accountPageScript, normalizeAccountPage } from "./account-page.ts";

/** How long a check holds, and how long one site is left alone between two, in milliseconds. */
const freshMs = 120_000;
const scriptLimitMs = 800;
const probeLimitMs = 6500;
const maximumProbes = 2;

/** A world of its own in the page, apart from the browser's other scripts. */
const accountWorld = 948;

export interface BrowserAccountsOptions {
  session: () => WebSession;
  /** All pages that are open. */
  pages: () => readonly WebPage[];
  /** Gives what opens it anew. */
  closePage: (page: WebPage) => () => void;
  /** Makes a page that nobody sees. */
  createProbe: () => Promise<WebView>;
  platforms?: readonly AccountPlatform[];
  /** Milliseconds since 1970. */
  now?: () => number;
}

type State = Omit<BrowserAccount, "checking">;

/**
 * Tells to which sites the user is signed in, and forgets them. It reads no more than the sites' own account
 * controls, and what it finds goes to the settings page alone.
 */
export class BrowserAccounts {
  readonly #options: BrowserAccountsOptions;
  readonly #platforms: readonly AccountPlatform[];
  readonly #clock: () => number;
  readonly #states = new Map<string, State>();
  readonly #probes = new Map<string, WebView | undefined>();
  readonly #lastProbes = new Map<string, number>();
  /** Grows when what was found before no longer holds. */
  readonly #revisions = new Map<string, number>();
  #isStopped = false;
  #clearing = 0;

  constructor(options: BrowserAccountsOptions) {
    this.#options = options;
    this.#platforms = options.platforms ?? BROWSER_ACCOUNT_PLATFORMS;
    this.#clock = options.now ?? Date.now;
  }

  /** Looks at a page that is open. It never fails. */
  async observe(page: WebPage): Promise<void> {
    const { address } = page;
    const platform = this.#platformOf(address);
    if (!platform || !this.#mayLook || page.destroyed) return;
    const { id } = platform;
    const revision = this.#revisionOf(id);
    const script = accountPageScript(platform);
    const report = await within(scriptLimitMs, page.run(script, { world: accountWorld }));
    const isOld = page.address !== address || this.#revisionOf(id) !== revision;
    if (isOld || page.destroyed || !this.#mayLook) return;
    const observed = normalizeAccountPage(id, report);
    // A page that says nothing makes nobody signed out.
    if (observed.status === "unknown") return;
    const hasSiteData = this.#states.get(id)?.hasSiteData ?? false;
    this.#states.set(id, { platformId: id, ...observed, checkedAt: this.#now(), hasSiteData });
  }

  async list(): Promise<BrowserAccount[]> {
    if (this.#isStopped) return [];
    const cookies = await this.#options.session().cookies();
    const hosts = [...new Set(cookies.map(hostOf))];
    await Promise.all(this.#options.pages().map((page) => this.observe(page)));
    return this.#platforms.map((platform) => {
      const { id, domains } = platform;
      const hasSiteData = hosts.some((host) => matchesDomainList(host, domains));
      const known = this.#states.get(id);
      const state: State = { platformId: id, status: "unknown", ...known, hasSiteData };
      this.#states.set(id, state);
      const isFresh = this.#isFresh(state);
      if (hasSiteData && !isFresh) this.#probe(platform);
      const holds = isFresh || (state.status === "signed-in" && hasSiteData);
      return {
        ...state,
        status: holds ? state.status : "unknown",
        ...(this.#probes.has(id) && { checking: true }),
      };
    });
  }

  /** Forgets all that the sites of a domain have stored here, or all sites. */
  async clearSite(domain?: string): Promise<void> {
    if (domain !== undefined && !/^[a-z\d-]+(?:\.[a-z\d-]+)*$/i.test(domain)) {
      throw new Error("Invalid browser site.");
    }
    await this.#whileClearing(() => this.#clear(domain?.toLowerCase()));
  }

  /** Only here: the site itself is told nothing. */
  async signOut(platformId: string): Promise<void> {
    const platform = this.#platforms.find(({ id }) => id === platformId);
    if (!platform) throw new Error("Unknown browser account.");
    await this.#whileClearing(async () => {
      for (const domain of platform.domains) await this.#clear(domain);
    });
    this.#states.set(platformId, {
      platformId,
      status: "signed-out",
      checkedAt: this.#now(),
      hasSiteData: false,
    });
  }

  stop(): void {
    this.#isStopped = true;
    this.#endProbes(() => true);
    this.#states.clear();
  }

  resume(): void {
    this.#isStopped = false;
  }

  get #mayLook(): boolean {
    return !this.#isStopped && this.#clearing === 0;
  }

  #now = () => new Date(this.#clock()).toISOString();
  #revisionOf = (id: string) => this.#revisions.get(id) ?? 0;

  #isFresh({ checkedAt }: State): boolean {
    return checkedAt !== undefined && this.#clock() - Date.parse(checkedAt) < freshMs;
  }

  #platformOf(address: string): AccountPlatform | undefined {
    if (!URL.canParse(address)) return undefined;
    const { protocol, hostname } = new URL(address);
    if (protocol !== "https:" && !isLoopbackHost(hostname)) return undefined;
    return browserAccountPlatform(hostname, this.#platforms);
  }

  /** Asks the site itself, where nobody sees it. */
  #probe(platform: AccountPlatform): void {
    const { id } = platform;
    const last = this.#lastProbes.get(id) ?? -Infinity;
    const isEarly = this.#clock() - last < freshMs;
    if (!this.#mayLook || isEarly || this.#probes.size >= maximumProbes) return;
    this.#lastProbes.set(id, this.#clock());
    this.#probes.set(id, undefined);
    const revision = this.#revisionOf(id);
    void this.#look(platform, revision);
  }

  async #look(platform: AccountPlatform, revision: number): Promise<void> {
    const { id } = platform;
    try {
      await this.#visit(platform, revision);
    } catch {
      // There is no window to look in.
    }
    if (this.#revisionOf(id) !== revision) return;
    this.#endProbes((other) => other === id);
    const state = this.#states.get(id);
    // Also a check that found nothing is one.
    if (state && this.#mayLook) this.#states.set(id, { ...state, checkedAt: this.#now() });
  }

  async #visit({ id, manageUrl }: AccountPlatform, revision: number): Promise<void> {
    const view = await this.#options.createProbe();
    if (!this.#mayLook || this.#revisionOf(id) !== revision) {
      view.close();
      return;
    }
    this.#probes.set(id, view);
    for (const event of ["navigating", "redirect"] as const) {
      view.on(event, (leading) => {
        const isMain = !("mainFrame" in leading) || leading.mainFrame;
        if (isMain && this.#platformOf(leading.address)?.id !== id) leading.preventDefault();
      });
    }
    const loaded = new Promise<void>((resolve) => view.on("loaded", resolve));
    const looked = view
      .load(manageUrl)
      .then(() => loaded)
      .then(() => this.observe(view));
    await within(probeLimitMs, looked);
  }

  #endProbes(isMeant: (id: string) => boolean): void {
    for (const [id, view] of Array.from(this.#probes)) {
      if (!isMeant(id)) continue;
      this.#probes.delete(id);
      view?.close();
    }
  }

  async #whileClearing(clear: () => Promise<void>): Promise<void> {
    this.#clearing += 1;
    // The browser needs a page for each question about cookies and files, and would open one every time.
    const page = await this.#options.createProbe().catch(() => undefined);
    try {
      await clear();
    } finally {
      page?.close();
      this.#clearing -= 1;
    }
  }

  async #clear(domain: string | undefined): Promise<void> {
    const { pages, closePage } = this.#options;
    const platform = domain && browserAccountPlatform(domain, this.#platforms);
    const isMeant = (id: string) => !platform || id === platform.id;
    this.#endProbes(isMeant);
    for (const { id } of this.#platforms.filter(({ id }) => isMeant(id))) {
      this.#revisions.set(id, this.#revisionOf(id) + 1);
      this.#states.delete(id);
      this.#lastProbes.delete(id);
    }
    const isOfSite = (host: string) => domain === undefined || matchesDomainList(host, [domain]);
    const open = pages().filter(({ address }) => isOfSite(hostIn(address)));
    const origins = new Set(
      open.flatMap(({ address }) => (URL.canParse(address) ? [new URL(address).origin] : [])),
    );
    // An open page would write again what is being removed.
    const closed = open.map((page) => closePage(page));
    try {
      await this.#remove(domain, origins, isOfSite);
    } finally {
      for (const openAnew of closed) openAnew();
    }
  }

  async #remove(
    domain: string | undefined,
    origins: Set<string>,
    isOfSite: (host: string) => boolean,
  ): Promise<void> {
    const { session } = this.#options;
    if (domain === undefined) await session().clear();
    else {
      const cookies = (await session().cookies()).filter((cookie) => isOfSite(hostOf(cookie)));
      for (const cookie of cookies) await session().removeCookie(cookie);
      for (const host of new Set([domain, `www.${domain}`, ...cookies.map(hostOf)])) {
        origins.add(`https://${host}`).add(`http://${host}`);
      }
    }
    for (const origin of origins) await session().clear(origin);
  }
}

/** What comes of the work, or nothing when it fails or takes too long. */
const within = <Result>(timeoutMs: number, work: Promise<Result>): Promise<Result | undefined> =>
  withLimits({ timeoutMs }, () => work).catch(() => undefined);

const hostOf = ({ domain }: WebCookie) => domain.replace(/^\./, "");
const hostIn = (address: string) => (URL.canParse(address) ? new URL(address).hostname : "");
