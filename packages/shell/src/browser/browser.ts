import { chmod, mkdir } from "node:fs/promises";
import { setTimeout as delay } from "node:timers/promises";
import type { Area, BrowserWindow } from "../in-page/companion/chrome-api.ts";
import type { CompanionEvent } from "../in-page/companion/messages.ts";
import type { PageServer } from "../page/page-server.ts";
import { Companion } from "./companion.ts";
import type { Connection, ProtocolEvent, Session } from "./connection.ts";
import { launchBrowser, type LaunchedBrowser } from "./launch.ts";

export interface BrowserOptions {
  file: string;
  profileFolder: string;
  /** How the desktop names the windows' program. */
  name: string;
  icon?: Uint8Array | undefined;
  /** Answers all requests to the program's own origin. */
  server: PageServer;
  onCompanion(event: CompanionEvent): void;
}

interface AttachedTarget {
  sessionId: string;
  targetInfo: { targetId: string; type: string; url: string };
}

export interface NewTarget {
  sessionId: string;
  targetId: string;
}

/** What opens a window gets its page before anything of it has run, and hears when it is gone. */
export interface NewPage {
  /** The window's first document comes when the promise is kept. */
  attached(target: NewTarget): Promise<unknown>;
  gone(): void;
}

type Place = { [Side in keyof Area]?: number | undefined };

/** How long the browser may take to start, and to end in order, in milliseconds. */
const startLimit = 30_000;
const endLimit = 5000;

/** One run of the browser, from its start to its end. */
export class Browser {
  readonly session: Session;
  readonly connection: Connection;
  readonly companion: Companion;
  readonly ended: LaunchedBrowser["ended"];
  version = "";
  readonly #options: BrowserOptions;
  readonly #launched: LaunchedBrowser;
  /** Windows on their way, by the address that they begin with. */
  readonly #expected = new Map<string, NewPage>();
  readonly #pages = new Map<string, NewPage>();
  #companionReady = () => {};

  private constructor(options: BrowserOptions, launched: LaunchedBrowser) {
    this.#options = options;
    this.#launched = launched;
    this.connection = launched.connection;
    this.ended = launched.ended;
    this.session = this.connection.session((event) => this.#read(event));
    this.companion = new Companion({
      connection: this.connection,
      browser: this.session,
      profileFolder: options.profileFolder,
      onEvent: (event) => this.#hear(event),
    });
  }

  /** Fails when the browser doesn't come so far, or isn't wanted any more. */
  static async start(options: BrowserOptions, unwanted: AbortSignal): Promise<Browser> {
    const { file, profileFolder, name } = options;
    await mkdir(profileFolder, { recursive: true, mode: 0o700 });
    // It may be older, or a copy.
    await chmod(profileFolder, 0o700);
    await Companion.remove(profileFolder);
    const launched = await launchBrowser({ file, profileFolder, className: name });
    const browser = new Browser(options, launched);
    const kill = () => launched.process.kill("SIGKILL");
    const late = setTimeout(kill, startLimit);
    unwanted.addEventListener("abort", kill);
    try {
      unwanted.throwIfAborted();
      await browser.#prepare();
      return browser;
    } catch (error) {
      kill();
      const { lastWords } = await launched.ended;
      // Many lines, which say little to a user.
      if (lastWords) console.error(lastWords);
      throw new Error("The browser did not start.", { cause: error });
    } finally {
      clearTimeout(late);
      unwanted.removeEventListener("abort", kill);
    }
  }

  async openWindow(place: Place, page: NewPage): Promise<BrowserWindow> {
    const url = this.#options.server.addNewWindow();
    this.#expected.set(url, page);
    try {
      return await this.companion.worker("openWindow", { url, ...place });
    } finally {
      this.#expected.delete(url);
    }
  }

  /** Ends the browser, politely at first. */
  async stop(): Promise<void> {
    this.session.tell("Browser.close");
    const late = await Promise.race([
      this.ended.then(() => false),
      delay(endLimit, true, { ref: false }),
    ]);
    if (late) this.#launched.process.kill("SIGKILL");
    await this.ended;
  }

  async #prepare(): Promise<void> {
    const companionReady = new Promise<void>((resolve, reject) => {
      this.#companionReady = resolve;
      void this.ended.then(() => reject(new Error("The browser has ended.")));
    });
    // The browser may end while we still wait for something else.
    companionReady.catch(() => {});
    const { name, icon } = this.#options;
    const [version] = await Promise.all([
      this.session.send<{ product: string }>("Browser.getVersion"),
      this.session.send("Fetch.enable", { patterns: this.#options.server.held }),
      this.session.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
      }),
    ]);
    this.version = version.product.replace(/^.*\//, "");
    await this.companion.load({ name, icon });
    await companionReady;
  }

  #hear(event: CompanionEvent): void {
    this.#options.onCompanion(event);
    if (event.type === "page-ready") this.#companionReady();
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

  #attach({ sessionId, targetInfo }: AttachedTarget): void {
    const { targetId, type, url } = targetInfo;
    const page = this.#expected.get(url);
    if (page) {
      this.#pages.set(sessionId, page);
      this.#options.server.openNewWindow(url, page.attached({ sessionId, targetId }));
    } else if (type === "page" && !url.startsWith("devtools:")) {
      // The browser opened it of its own accord, or for a page. Nobody waits for it.
      this.session.tell("Target.closeTarget", { targetId });
    } else this.companion.attach(sessionId);
  }
}
