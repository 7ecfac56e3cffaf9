import type { Area, BrowserWindow } from "../in-page/companion/chrome-api.ts";
import type { CompanionEvent } from "../in-page/companion/messages.ts";
import { LentFiles } from "../page/lent-files.ts";
import type { PageServer } from "../page/page-server.ts";
import { StartProblem } from "../start-problem.ts";
import { Browser } from "./browser.ts";
import { Companion } from "./companion.ts";
import type { ProtocolEvent } from "./connection.ts";
import { prepareSpelling } from "./spelling.ts";
import { SystemColours } from "./system-colours.ts";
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
  onCompanion(event: CompanionEvent): void;
}

export interface AttachedTarget {
  sessionId: string;
  targetInfo: { targetId: string; type: string; url: string };
}

export interface NewTarget {
  sessionId: string;
  targetId: string;
}

/** What opens a window gets its page before anything of it has run, and hears when it is gone. */
export interface NewPage {
  /** The colour of the window until then, such as "#2b2d31"; an empty text for the system's. */
  ground: string;
  /** The window's first document comes when the promise is kept. */
  attached(target: NewTarget): Promise<unknown>;
  gone(): void;
}

type Place = { [Side in keyof Area]?: number | undefined };

const switches = [
  "--no-startup-window",
  // Lets the companion be loaded, which opens the windows.
  "--enable-unsafe-extension-debugging",
];

/** The browser that shows the program's windows. */
export class WindowBrowser {
  readonly companion: Companion;
  readonly files: LentFiles;
  readonly #browser: Browser;
  readonly #ground: WindowGround;
  readonly #systemColours: SystemColours;
  readonly #options: WindowBrowserOptions;
  /** Windows on their way, by the address that they begin with. */
  readonly #expected = new Map<string, NewPage>();
  readonly #pages = new Map<string, NewPage>();

  private constructor(options: WindowBrowserOptions, browser: Browser) {
    const { connection, session } = browser;
    this.#options = options;
    this.#browser = browser;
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
    const launch = { file, profileFolder, switches: [...switches, ...own] };
    const prepare = async (browser: Browser) => {
      const started = new WindowBrowser(options, browser);
      await started.#prepare();
      return started;
    };
    return Browser.start(launch, prepare, unwanted);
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
    if (page.ground) await this.#ground.use(page.ground);
    const url = this.#options.server.addNewWindow(page.ground);
    this.#expected.set(url, page);
    try {
      return await this.companion.worker("openWindow", { url, ...place });
    } finally {
      this.#expected.delete(url);
    }
  }

  stop(): Promise<void> {
    return this.#browser.stop();
  }

  async #prepare(): Promise<void> {
    const { name, icon, server } = this.#options;
    this.#options.onCompanion({ type: "dark", dark: this.#systemColours.wereDark() });
    await Promise.all([
      this.files.open(),
      this.session.send("Fetch.enable", { patterns: server.held }),
      this.session.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
      }),
      this.companion.load({ name, icon }),
    ]);
  }

  #hear(event: CompanionEvent): void {
    if ("dark" in event) this.#systemColours.keep(event.dark);
    this.#options.onCompanion(event);
  }

  #read({ method, params }: ProtocolEvent): void {
    if (method === "Fetch.requestPaused") void this.#options.server.answer(this.session, params);
    if (method === "Target.attachedToTarget") this.#attach(params as unknown as AttachedTarget);
    if (method === "Target.detachedFromTarget") {
      const sessionId = String(params.sessionId);
      this.connection.forget(sessionId);
      this.#pages.get(sessionId)?.gone();
      this.#pages.delete(sessionId);
    }
  }

  #attach(target: AttachedTarget): void {
    const { sessionId, targetInfo } = target;
    const { targetId, type, url } = targetInfo;
    const page = this.#expected.get(url);
    if (page) {
      this.#pages.set(sessionId, page);
      this.#options.server.openNewWindow(url, page.attached({ sessionId, targetId }));
    } else if (type === "page" && !url.startsWith("devtools:")) {
      // The browser opened it of its own accord, or for a page. Nobody waits for it.
      this.session.tell("Target.closeTarget", { targetId });
    } else if (!this.companion.attach(target)) {
      // A worker of a page. It gets no line to us, since any site may start one.
      this.connection.release(sessionId);
    }
  }
}
