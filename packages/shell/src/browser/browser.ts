import { chmodSync, mkdirSync } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";
import type { Connection, Session } from "./connection.ts";
import { problemIn } from "./last-words.ts";
import { launchBrowser, type LaunchedBrowser, type LaunchOptions } from "./launch.ts";

/**
 * How long the browser may take to answer, then to be ready, and to end in order, in milliseconds. In the first
 * seconds of a new profile that shows a page of the web the end alone takes five, and a killed browser loses what
 * the page has stored.
 */
const answerLimit = 30_000;
const readyLimit = 10_000;
const endLimit = 10_000;

/** Somebody else ended the browser while it started, which says nothing about its profile. */
export class KilledBrowserError extends Error {
  override name = "KilledBrowserError";
}

/** One run of a browser, from its start to its end. What it is for is its starter's business. */
export class Browser {
  readonly session: Session;
  readonly connection: Connection;
  readonly ended: LaunchedBrowser["ended"];
  version = "";
  /** How its pages name it to the web. */
  userAgent = "";
  /** How long it took to answer after its start, in milliseconds: a busy computer takes ten times as long. */
  answerTime = 0;
  readonly #launched: LaunchedBrowser;

  private constructor(launched: LaunchedBrowser) {
    this.#launched = launched;
    this.connection = launched.connection;
    this.ended = launched.ended;
    this.session = this.connection.session(() => {});
  }

  /**
   * Gives what `prepare` makes of the browser. Fails when it doesn't come so far, or isn't wanted any
   * more.
   */
  static async start<Prepared>(
    options: LaunchOptions,
    prepare: (browser: Browser) => Promise<Prepared>,
    unwanted: AbortSignal,
  ): Promise<Prepared> {
    mkdirSync(options.profileFolder, { recursive: true, mode: 0o700 });
    // It may be older, or a copy.
    chmodSync(options.profileFolder, 0o700);
    const start = performance.now();
    const launched = await launchBrowser(options);
    const browser = new Browser(launched);
    let isGivenUp = false;
    const kill = () => {
      isGivenUp = true;
      launched.process.kill("SIGKILL");
    };
    let late = setTimeout(kill, answerLimit);
    const readVersion = async () => {
      await browser.#readVersion();
      browser.answerTime = performance.now() - start;
      clearTimeout(late);
      late = setTimeout(kill, readyLimit);
    };
    unwanted.addEventListener("abort", kill);
    try {
      unwanted.throwIfAborted();
      const [prepared] = await Promise.all([prepare(browser), readVersion()]);
      return prepared;
    } catch (error) {
      const wasGone = !isGivenUp && launched.connection.closed;
      kill();
      const { lastWords } = await launched.ended;
      const { signalCode } = launched.process;
      if (wasGone && (signalCode === "SIGKILL" || signalCode === "SIGTERM")) {
        throw new KilledBrowserError("The browser was killed.");
      }
      const problem = problemIn(lastWords);
      if (problem) throw problem;
      // Many lines, which say little to a user.
      if (lastWords && !unwanted.aborted) console.error(lastWords);
      throw new Error("The browser did not start.", { cause: error });
    } finally {
      clearTimeout(late);
      unwanted.removeEventListener("abort", kill);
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

  /** Without a word: it counts as a crash. */
  kill(): void {
    this.#launched.process.kill("SIGKILL");
  }

  async #readVersion(): Promise<void> {
    const { product, userAgent } = await this.session.send<{ product: string; userAgent: string }>(
      "Browser.getVersion",
    );
    this.version = product.replace(/^.*\//, "");
    this.userAgent = userAgent;
  }
}
