import type { Area, BrowserWindow } from "../in-page/companion/chrome-api.ts";
import type { CompanionEvent } from "../in-page/companion/messages.ts";
import { HostApp } from "../host/host-app.ts";
import { HostRefusedError, HostWindows } from "../host/host-windows.ts";
import { LentFiles } from "../page/lent-files.ts";
import type { PageHost } from "../page/page.ts";
import type { PageServer } from "../page/page-server.ts";
import { StartProblem } from "../start-problem.ts";
import type { ShellViews } from "../web/shell-views.ts";
import { Browser } from "./browser.ts";
import { Companion } from "./companion.ts";
import type { ProtocolEvent } from "./connection.ts";
import { outsideDocuments, OutsideLinks } from "./outside-links.ts";
import { prepareSpelling } from "./spelling.ts";
import { SystemColours } from "./system-colours.ts";
import { hostSwitches, type TestHost } from "./test-hosts.ts";
import { WindowGround } from "./window-ground.ts";

export interface WindowBrowserOptions {
  file: string;
  profileFolder: string;
  /** How the desktop names the windows' program. */
  name: string;
  /** The user's, the preferred one first: left alone, the browser knows only those that it speaks itself. */
  languages: readonly string[];
  /** The words of English, as the browser reads them. */
  dictionary?: string | undefined;
  icon?: Uint8Array | undefined;
  /** Answers all requests to the program's own origin. */
  server: PageServer;
  /** The pages of the web that windows hold, where the browser can do it and it is wanted. */
  web?: ShellViews | undefined;
  wantsWeb?: boolean;
  testHosts?: readonly TestHost[] | undefined;
  /** Opens links in the user's own browser that the system gives to this one, where it does so. */
  openOutside?: ((address: string) => void) | undefined;
  onCompanion(event: CompanionEvent): void;
}

export interface AttachedTarget {
  sessionId: string;
  targetInfo: { targetId: string; type: string; url: string; openerId?: string };
}

export interface NewTarget {
  sessionId: string;
  targetId: string;
  /** What the page lies in, if it has no window of its own. */
  host?: PageHost;
}

/** What opens a window gets its page before anything of it has run, and hears when it is gone. */
export interface NewPage {
  /** The colour of the window until then, such as "#2b2d31"; an empty text for the system's. */
  ground: string;
  /** The window's first document comes when the promise is kept. */
  attached(target: NewTarget): Promise<unknown>;
  /** Whether the window may close, since the user wants it. */
  closeRequested(): boolean;
  /** Whether the page may make way for the document at the address. */
  mayLoad(address: string): boolean;
  gone(): void;
}

export type Place = { [Side in keyof Area]?: number | undefined };

const switches = [
  "--no-startup-window",
  // Lets the companion be loaded, which opens the windows.
  "--enable-unsafe-extension-debugging",
];

/** One permission, and the two that newer browsers have made of it. */
const localNetwork = ["local-network-access", "local-network", "loopback-network"];

/** The browser that shows the program's windows. */
export class WindowBrowser {
  readonly companion: Companion;
  readonly files: LentFiles;
  readonly #browser: Browser;
  readonly #ground: WindowGround;
  readonly #systemColours: SystemColours;
  readonly #options: WindowBrowserOptions;
  readonly #hostApp: HostApp | undefined;
  /** Opens the windows where they can hold pages of the web. */
  readonly #hosts: HostWindows | undefined;
  readonly #outsideLinks: OutsideLinks | undefined;
  /** Windows on their way, by the address that they begin with. */
  readonly #expected = new Map<string, NewPage>();
  readonly #pages = new Map<string, NewPage>();
  /** Parts of the companion that have a line to us. */
  readonly #greeted = new Set<string>();

  private constructor(options: WindowBrowserOptions, browser: Browser, hostApp?: HostApp) {
    const { connection, session } = browser;
    this.#options = options;
    this.#browser = browser;
    this.#hostApp = hostApp;
    const { web, openOutside } = options;
    this.#outsideLinks = openOutside && new OutsideLinks(openOutside);
    if (web && hostApp?.usable) {
      this.#hosts = new HostWindows({
        connection,
        browser: session,
        server: options.server,
        web,
        answerTime: () => browser.answerTime,
        onChanged: (window) => options.onCompanion({ type: "window-changed", window }),
      });
    }
    this.#ground = new WindowGround(session, options.profileFolder);
    this.#systemColours = new SystemColours(options.profileFolder);
    this.files = new LentFiles(options.profileFolder);
    this.companion = new Companion({
      connection,
      browser: session,
      profileFolder: options.profileFolder,
      ended: browser.ended,
      onEvent: (event) => this.#hear(event),
    });
    connection.session((event) => this.#read(event));
  }

  /** Fails when the browser doesn't come so far, or isn't wanted any more. */
  static async start(options: WindowBrowserOptions, unwanted: AbortSignal): Promise<WindowBrowser> {
    const { file, profileFolder, name, languages, dictionary } = options;
    const { DISPLAY, WAYLAND_DISPLAY } = process.env;
    if (process.platform === "linux" && !DISPLAY && !WAYLAND_DISPLAY) {
      throw new StartProblem(
        "There is no screen for windows: DISPLAY and WAYLAND_DISPLAY aren’t set.",
      );
    }
    Companion.remove(profileFolder);
    prepareSpelling(profileFolder, languages, dictionary);
    const own = [`--class=${name}`, `--accept-lang=${languages.join()}`];
    const hostApp = await HostApp.open({ ...options, isWanted: options.wantsWeb ?? false });
    const launch = {
      file,
      profileFolder,
      switches: [
        ...switches,
        ...own,
        ...(hostApp?.switches ?? []),
        ...hostSwitches(hostApp?.hostRules ?? [], options.testHosts ?? []),
      ],
      environment: hostApp?.environment,
    };
    const prepare = async (browser: Browser) => {
      const started = new WindowBrowser(options, browser, hostApp);
      await started.#prepare();
      return started;
    };
    try {
      const started = await Browser.start(launch, prepare, unwanted);
      void started.ended.then(() => hostApp?.close());
      return started;
    } catch (error) {
      hostApp?.close();
      throw error;
    }
  }

  get session() {
    return this.#browser.session;
  }

  get connection() {
    return this.#browser.connection;
  }

  get ended() {
    return this.#browser.ended;
  }

  get version() {
    return this.#browser.version;
  }

  get userAgent() {
    return this.#browser.userAgent;
  }

  async openWindow(place: Place, page: NewPage): Promise<BrowserWindow> {
    if (this.#hosts) return this.#openHostWindow(this.#hosts, place, page);
    if (page.ground) await this.#ground.use(page.ground);
    const url = this.#options.server.addNewWindow(page.ground);
    this.#expected.set(url, page);
    try {
      return await this.companion.worker("openWindow", { url, ...place });
    } finally {
      this.#expected.delete(url);
      if (this.#options.wantsWeb) this.prepareHost();
    }
  }

  /** Has the next start of the browser open windows that can hold pages of the web. */
  prepareHost(): void {
    this.#hostApp?.installSoon(this.session, this.version, this.#ground.color);
  }

  stop(): Promise<void> {
    return this.#browser.stop();
  }

  /** A browser that doesn't show the host app ends, and the next one opens the window without it. */
  async #openHostWindow(hosts: HostWindows, place: Place, page: NewPage): Promise<BrowserWindow> {
    try {
      return await hosts.openWindow(place, page);
    } catch (error) {
      if (error instanceof HostRefusedError) {
        this.#hostApp?.late(this.version);
        this.#browser.kill();
        await this.ended;
      }
      throw error;
    }
  }

  async #prepare(): Promise<void> {
    const { name, icon, web, profileFolder } = this.#options;
    const { connection, session } = this;
    const holdAll = (all: boolean) => void this.#hold(all).catch(() => {});
    this.#options.onCompanion({ type: "dark", dark: this.#systemColours.wereDark() });
    await Promise.all([
      this.files.open(),
      this.#hold(),
      this.#hosts
        ? this.#hosts.prepare()
        : this.session.send("Target.setAutoAttach", {
            autoAttach: true,
            waitForDebuggerOnStart: true,
            flatten: true,
          }),
      this.companion.load({ name, icon }),
      this.#openLocalNetwork(),
    ]);
    const userAgent = () => this.userAgent;
    web?.use(this.#hosts && { connection, session, profileFolder, userAgent, holdAll });
  }

  /**
   * The program's pages show servers of this computer and its network without a question. Pages of the web
   * from elsewhere would have to ask, and aren't heard.
   */
  async #openLocalNetwork(): Promise<void> {
    const grants = this.#options.server.origins.flatMap((origin) =>
      localNetwork.map((name) =>
        this.session.send("Browser.setPermission", {
          permission: { name },
          setting: "granted",
          origin,
        }),
      ),
    );
    await Promise.allSettled(grants);
  }

  /** Of the web, only where documents lead: the program's page must not be replaced. */
  #hold(all = false): Promise<unknown> {
    const { server } = this.#options;
    const ofWeb = [
      { urlPattern: "*", ...(!all && { resourceType: "Document" }) },
      // Where a server leads to an address that isn't of the web, no other request would come.
      { urlPattern: "*", resourceType: "Document", requestStage: "Response" },
    ];
    const outside = this.#outsideLinks ? [outsideDocuments] : [];
    const patterns = [...server.held, ...(this.#hosts ? ofWeb : outside)];
    return this.session.send("Fetch.enable", { patterns });
  }

  #hear(event: CompanionEvent): void {
    if ("dark" in event) this.#systemColours.keep(event.dark);
    this.#options.onCompanion(event);
  }

  #read(event: ProtocolEvent): void {
    const { method, params } = event;
    if (method === "Fetch.requestPaused" && !this.#hosts?.judge(params)) {
      this.#answer(params);
    }
    if (method === "Target.detachedFromTarget") {
      const sessionId = String(params.sessionId);
      this.connection.forget(sessionId);
      this.#pages.get(sessionId)?.gone();
      this.#pages.delete(sessionId);
    }
    if (this.#hosts) {
      this.#hosts.read(event);
      this.#options.web?.read(event);
      if (method === "Target.targetCreated" || method === "Target.targetInfoChanged") {
        this.#greetCompanion((params as unknown as AttachedTarget).targetInfo);
      }
    } else if (method === "Target.attachedToTarget") {
      this.#attach(params as unknown as AttachedTarget);
    }
  }

  #answer(params: Record<string, unknown>): void {
    const { server } = this.#options;
    const { url } = params.request as { url: string };
    if (this.#outsideLinks && !server.answers(url)) this.#outsideLinks.answer(this.session, params);
    else void server.answer(this.session, params);
  }

  #attach(target: AttachedTarget): void {
    const { sessionId, targetInfo } = target;
    const { targetId, type, url } = targetInfo;
    const page = this.#expected.get(url);
    if (page) {
      this.#pages.set(sessionId, page);
      this.#options.server.openNewWindow(url, page.attached({ sessionId, targetId }));
    } else if (type === "page" && !/^(?:devtools|isolated-app):/.test(url)) {
      // The browser opened it of its own accord, or for a page. Nobody waits for it.
      this.#outsideLinks?.take(targetInfo);
      this.session.tell("Target.closeTarget", { targetId });
    } else if (!this.companion.attach(target)) {
      // A worker of a page. It gets no line to us, since any site may start one.
      this.connection.release(sessionId);
    }
  }

  /** Where the browser holds nothing for us, the companion may have begun to run before we come. */
  #greetCompanion(targetInfo: AttachedTarget["targetInfo"]): void {
    const { targetId, url } = targetInfo;
    if (this.#greeted.has(targetId) || !this.companion.owns(url)) return;
    this.#greeted.add(targetId);
    this.session
      .send<{ sessionId: string }>("Target.attachToTarget", { targetId, flatten: true })
      .then(({ sessionId }) => this.companion.attach({ sessionId, targetInfo }))
      // It has ended, and comes again.
      .catch(() => {});
  }
}
