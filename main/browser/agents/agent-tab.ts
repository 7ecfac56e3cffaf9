import { setMaxListeners } from "node:events";
import type { BrowserHandover, HandoverDecision } from "@zundra/protocol/records/browser";
import type { Clock } from "@zundra/system/clock";
import type { PageQuestion } from "@zundra/shell/views";
import { CancelledError, TimeoutError, withLimits } from "@zundra/system/limits";
import type { BrowserTab } from "../browser-tab.ts";
import { isolatedWorld } from "../page-scripts.ts";
import { AgentDownloads } from "./agent-downloads.ts";
import type { HandoverReason } from "./browser-tools.ts";
import { type PageRisk, pageRiskScript } from "./page-risk.ts";
import type { Send } from "./page-reader.ts";
import { PageReferences } from "./page-references.ts";
import { safePageUrl } from "./safe-page-url.ts";

/** For whom an agent works. */
export interface BrowserScope {
  chatId: string;
  turnId: string;
  accountId: string;
  /** Files that pages save go into its folder "downloads". */
  workspace: string;
  /** The real path of a file that the agent may upload; fails for any other. */
  validateFile: (path: string) => string | Promise<string>;
}

/** The page waits for its user. */
export interface Handover {
  id: string;
  reason: HandoverReason;
  /** What the user is to do. */
  summary: string;
  /** Counts as done by itself only in another document than this one. */
  notIn?: number | undefined;
  /** The page itself asks, and stands still until then. */
  question?: PageQuestion;
}

/** What the user has allowed once: this action, in this document, in this turn. */
export interface Approval {
  document: number;
  action: string;
  turnId: string;
}

const loadLimitMs = 20_000;
const loadCheckMs = 60;
const settleMs = 80;
/** A page that is busy with itself doesn't answer. */
const answerLimitMs = 20_000;
const mostConsoleEntries = 40;

/** A tab in which an agent works, and what the agent knows of its page. */
export class AgentTab {
  readonly tab: BrowserTab;
  readonly chatId: string;
  readonly references = new PageReferences();
  readonly downloads = new AgentDownloads();
  readonly console: { level: string; text: string }[] = [];
  /** What the page has told its user since the agent looked last. */
  messages: string[] = [];
  scope: BrowserScope;
  /** A turn works in it now. */
  active = true;
  /** Counts documents, and places within them. */
  document = 0;
  /** What the agent has seen as a picture. */
  #seen: string | undefined;
  approval: Approval | undefined;
  handover: Handover | undefined;
  /** How the last one ended, for who asks only afterwards. */
  decided: { id: string; decision: HandoverDecision } | undefined;
  #isDriven = false;
  #told: Promise<unknown> = Promise.resolve();
  #driverScript: string | undefined;
  #queue: Promise<unknown> = Promise.resolve();
  readonly #end = new AbortController();
  readonly #clock: Clock;

  constructor(tab: BrowserTab, scope: BrowserScope, clock: Clock) {
    this.tab = tab;
    this.chatId = scope.chatId;
    this.scope = scope;
    this.#clock = clock;
    // A page is asked many things at once.
    setMaxListeners(0, this.ended);
    tab.view.on("committed", () => this.#leaveDocument());
  }

  /** Fires when the tab is no longer there for its agent. */
  get ended(): AbortSignal {
    return this.#end.signal;
  }

  get hasPopups(): boolean {
    return this.tab.popups.size > 0;
  }

  /** Without what signs somebody in. */
  get address(): string {
    return safePageUrl(this.tab.view.address);
  }

  async attach(): Promise<void> {
    const { protocol } = this.tab.view;
    if (protocol.attached) throw new Error("The browser tab is already being inspected.");
    await protocol.attach();
    await this.send("Page.enable");
    this.tellDriver();
    protocol.onEvent((method, params) => {
      if (method === "Runtime.consoleAPICalled") {
        // What is written there can hold secrets.
        this.log(String(params.type).slice(0, 24), "Page console event");
      } else if (method === "Runtime.exceptionThrown") this.log("error", "Page script exception");
    });
    await this.send("Accessibility.enable");
    await this.send("Runtime.enable");
    // Otherwise a field in a tab that nobody sees gets no keys.
    await this.send("Emulation.setFocusEmulationEnabled", { enabled: true });
  }

  /** Whether the tab is the agent's, or its user's own. */
  setAutomation(automation: boolean): void {
    this.tab.setAutomation(automation);
    this.tellDriver();
  }

  /** Sites may know that a program uses them, but not where their user signs in. */
  tellDriver(): void {
    const isDriven = this.tab.automation && !this.handover;
    if (isDriven === this.#isDriven) return;
    this.#isDriven = isDriven;
    this.#told = this.#told.then(() => this.#tell(isDriven)).catch(() => {});
  }

  /** The browser's own way to say so draws a warning above the whole window. */
  async #tell(isDriven: boolean): Promise<void> {
    const source = `Object.defineProperty(Navigator.prototype, "webdriver", {
      get: () => ${isDriven}, configurable: true, enumerable: true })`;
    const identifier = this.#driverScript;
    this.#driverScript = undefined;
    if (identifier) await this.send("Page.removeScriptToEvaluateOnNewDocument", { identifier });
    if (isDriven) {
      const added = await this.send<{ identifier: string }>(
        "Page.addScriptToEvaluateOnNewDocument",
        { source },
      );
      this.#driverScript = added.identifier;
    }
    await this.tab.view.run(source, { world: "page" });
  }

  /** The user may have changed anything: what the agent knows of the page no longer counts. */
  mustLookAgain(): void {
    this.references.replace(new Map());
    this.forgetPicture();
  }

  /** Whether places on the agent's picture are still right. */
  get hasPicture(): boolean {
    return this.#seen === `${this.document} ${this.tab.viewSize}`;
  }

  pictureTaken(): void {
    this.#seen = `${this.document} ${this.tab.viewSize}`;
  }

  forgetPicture(): void {
    this.#seen = undefined;
  }

  log(level: string, text: string): void {
    this.console.push({ level, text });
    if (this.console.length > mostConsoleEntries) this.console.shift();
  }

  readonly send: Send = <Result>(method: string, params?: Record<string, unknown>) => {
    const { view } = this.tab;
    return this.#answer(() => {
      if (!view.protocol.attached) {
        throw new Error("The browser debugger disconnected; reopen the tab.");
      }
      return view.protocol.send<Result>(method, params);
    });
  };

  /** Page code sees nothing of what runs there. */
  run(script: string): Promise<unknown> {
    return this.#answer(() => this.tab.view.run(script, { world: isolatedWorld }));
  }

  /** What on the page is for its user alone. */
  async risk(): Promise<PageRisk | undefined> {
    const look = () => this.run(pageRiskScript) as Promise<PageRisk | null | undefined>;
    // It may make way for the next one while it is asked.
    const risk = await look().catch(() => this.ready(this.ended).then(look));
    return risk ?? undefined;
  }

  /** Resolves when the page is there, and quiet for a moment. */
  async ready(signal: AbortSignal): Promise<void> {
    const { tab } = this;
    const start = this.#clock.now();
    const isLoading = () => tab.loading || tab.view.loading || tab.awaitsPopup;
    do {
      while (isLoading()) {
        if (this.#clock.now() - start >= loadLimitMs) {
          throw new Error("Browser navigation timed out.");
        }
        await this.wait(loadCheckMs, signal);
      }
      await this.wait(settleMs, signal);
    } while (isLoading());
    if (tab.failed) throw new Error(tab.state.error);
  }

  wait(milliseconds: number, signal: AbortSignal): Promise<void> {
    let cancel: (() => void) | undefined;
    const passed = () =>
      new Promise<void>((resolve) => (cancel = this.#clock.after(milliseconds, resolve)));
    return withLimits({ signal }, passed).finally(() => cancel?.());
  }

  /** Does the work when all that was asked before has ended, one way or the other. */
  enqueue<Result>(work: () => Promise<Result>): Promise<Result> {
    const done = this.#queue.then(work);
    this.#queue = done.catch(() => {});
    return done;
  }

  /** Tells what the user is asked for. */
  get notice(): BrowserHandover | undefined {
    const { handover, chatId, scope, tab, address } = this;
    if (!handover) return undefined;
    const { id, reason, summary } = handover;
    return { id, chatId, turnId: scope.turnId, tabId: tab.id, url: address, reason, summary };
  }

  stop(reason: string): void {
    if (this.ended.aborted) return;
    this.#end.abort(new CancelledError(reason));
    this.downloads.stop();
    const { view } = this.tab;
    this.tab.saveTo = undefined;
    if (!view.destroyed && view.protocol.attached) view.protocol.detach();
  }

  async #answer<Result>(ask: () => Promise<Result>): Promise<Result> {
    this.ended.throwIfAborted();
    if (this.tab.view.destroyed) throw new Error("The browser tab closed.");
    const signal = this.ended;
    const timeoutMessage = "The page doesn’t answer.";
    const answer = ask();
    for (;;) {
      try {
        return await withLimits({ signal, timeoutMs: answerLimitMs, timeoutMessage }, () => answer);
      } catch (error) {
        const question = this.handover?.question;
        if (!question || !(error instanceof TimeoutError)) throw error;
        // The time is its user's.
        await withLimits({ signal }, () => question.settled);
      }
    }
  }

  #leaveDocument(): void {
    this.document += 1;
    this.references.forget();
    this.approval = undefined;
    this.forgetPicture();
  }
}
