import type { BrowserHandover } from "@zundra/protocol/records/browser";
import type { PageQuestion } from "@zundra/shell/views";
import type { Clock } from "@zundra/system/clock";
import { withLimits } from "@zundra/system/limits";
import { randomUUID } from "node:crypto";
import type { OpenWindow } from "../../open-windows.ts";
import type { BrowserTab } from "../browser-tab.ts";
import type { WebBrowser } from "../web-browser.ts";
import { AgentTab, type BrowserScope } from "./agent-tab.ts";
import { downloadsFolder } from "./agent-downloads.ts";
import { browserToolSchemas, type BrowserToolName, type PageAction } from "./browser-tools.ts";
import { Handovers } from "./handovers.ts";
import { snapshot } from "./page-snapshot.ts";
import { runActions, upload } from "./page-steps.ts";
import type { BrowserResult } from "./browser-result.ts";

export interface BrowserUseOptions {
  browser: Pick<WebBrowser, "open" | "find" | "close" | "session">;
  clock: Clock;
  /** The window that is to show the tabs of a chat. */
  ownerForChat: (chatId: string) => OpenWindow | undefined;
  /** Shows the tab, in the window that has it. */
  bringForward: (tab: AgentTab) => void;
  handover: (notice: BrowserHandover) => void;
  /** The chat's agent does nothing until its user has, and the returned function is called. */
  hold: (chatId: string) => () => void;
}

/** Lets agents work in tabs of their own chats, while the user watches. */
export class BrowserUse {
  readonly handovers: Handovers;
  readonly #options: BrowserUseOptions;
  readonly #tabs = new Map<string, AgentTab>();
  #forgetDownloads: (() => void) | undefined;

  constructor(options: BrowserUseOptions) {
    this.#options = options;
    this.handovers = new Handovers({
      clock: options.clock,
      tabs: () => this.#tabs.values(),
      bringForward: options.bringForward,
      tell: options.handover,
    });
  }

  /** One step. What the user must do first is told, not waited for. */
  async call(
    scope: BrowserScope,
    name: BrowserToolName,
    raw: unknown,
    signal: AbortSignal,
  ): Promise<BrowserResult> {
    const args = browserToolSchemas[name].parse(raw);
    signal.throwIfAborted();
    const { tabId: asked } = args;
    const known = asked === undefined ? undefined : this.#tabs.get(asked);
    const isOwn = known?.chatId === scope.chatId && known.scope.accountId === scope.accountId;
    const owner = isOwn ? known.tab.owner : this.#options.ownerForChat(scope.chatId);
    if (!owner || owner.window.isDestroyed()) {
      const message = "No connected desktop owns this conversation.";
      return { status: "device_offline", tabId: asked ?? "", message };
    }
    const folder = await downloadsFolder(scope.workspace);
    let tab = known;
    if ("url" in args) {
      if (known && !isOwn) throw new Error("Browser tab belongs to another conversation.");
      if (known?.handover) {
        if (known.scope.turnId === scope.turnId) return snapshot(known, this.handovers, {});
        throw new Error("Resolve the previous turn’s browser handover first.");
      }
      tab = await this.#open(owner, asked ?? `browser_${randomUUID()}`, args.url, scope);
    } else if (!tab || !isOwn) {
      throw new Error("Browser tab does not belong to this conversation.");
    }
    const used = tab;
    used.setAutomation(true);
    const limits = { signal: AbortSignal.any([signal, used.ended]) };
    return withLimits(limits, (limited) =>
      used.enqueue(async () => {
        limited.throwIfAborted();
        if (used.scope.turnId !== scope.turnId) {
          used.approval = undefined;
          if (used.handover) {
            throw new Error("Resolve the previous turn’s browser handover before using this tab.");
          }
        }
        used.scope = { ...scope };
        used.active = true;
        used.tab.saveTo = ({ name: file }) => used.downloads.begin(folder, file);
        used.tab.takeQuestion = (question) => this.#takeQuestion(used, question);
        await used.ready(limited);
        return this.#step(used, name, args, limited);
      }),
    );
  }

  /** Also waits for the user, and goes on with what is left. */
  async callAndWait(
    scope: BrowserScope,
    name: BrowserToolName,
    raw: unknown,
    signal: AbortSignal,
  ): Promise<BrowserResult> {
    let tool = name;
    let args = raw;
    let completed = 0;
    let result = await this.call(scope, tool, args, signal);
    while (result.status === "handover_required" && result.handoverId) {
      const { tabId, handoverId, reason, completedActions = 0 } = result;
      const goOn = this.#options.hold(scope.chatId);
      const decision = await this.handovers.wait(scope.chatId, handoverId, signal).finally(goOn);
      if (decision === "cancel") {
        return { ...result, status: "canceled", message: "The user canceled this browser action." };
      }
      completed += completedActions;
      const left = tool === "browser_act" ? actionsLeft(args, completedActions) : [];
      // What the user has done themselves the agent must see first.
      const isForUser = reason === "payment_handover" || reason === "user_takeover";
      if (left.length > 0 && !isForUser) args = { tabId, actions: left };
      else if (tool !== "browser_upload" || isForUser) {
        tool = "browser_snapshot";
        args = { tabId };
      }
      result = await this.call(scope, tool, args, signal);
    }
    if (name !== "browser_act") return result;
    return { ...result, completedActions: completed + (result.completedActions ?? 0) };
  }

  takeControl(owner: OpenWindow, id: string): void {
    const tab = this.#tabs.get(id);
    if (tab?.tab.owner === owner) {
      this.handovers.pause(tab, "user_takeover", "You took control of this page.");
    }
  }

  /** Where the agent's page saves its files; nothing for tabs of the user's own. */
  downloadsOf(owner: OpenWindow, id: string): Promise<string> | undefined {
    const tab = this.#tabs.get(id);
    return tab?.tab.owner === owner ? downloadsFolder(tab.scope.workspace) : undefined;
  }

  /** The agent has done its work; the page stays, for the user and for the chat's next turn. */
  async endTurn(chatId: string, turnId: string): Promise<void> {
    for (const tab of this.#tabs.values()) {
      if (tab.chatId !== chatId || tab.scope.turnId !== turnId) continue;
      await tab.downloads.settled();
      if (tab.scope.turnId !== turnId) continue;
      tab.active = false;
      tab.tab.saveTo = undefined;
      tab.tab.takeQuestion = undefined;
      tab.downloads.take();
      this.handovers.end(tab);
      tab.setAutomation(false);
    }
  }

  /** Resolves when nothing is saved any more. */
  async closeAll(): Promise<void> {
    const tabs = [...this.#tabs.values()];
    const settled = tabs.map(({ downloads }) => downloads.settled());
    for (const tab of tabs) this.#close(tab, "The browser tab closed.");
    await Promise.all(settled);
  }

  /** The user can watch them. */
  tabsOf(chatId: string): BrowserTab[] {
    return [...this.#tabs.values()].flatMap((tab) => (tab.chatId === chatId ? [tab.tab] : []));
  }

  closeChat(chatId: string): void {
    for (const tab of this.#tabs.values()) {
      if (tab.chatId === chatId) this.#close(tab, "The conversation closed.");
    }
  }

  stop(): void {
    this.#forgetDownloads?.();
    this.#forgetDownloads = undefined;
    for (const tab of this.#tabs.values()) this.#forget(tab, "The browser service stopped.");
  }

  async #open(
    owner: OpenWindow,
    id: string,
    address: string,
    scope: BrowserScope,
  ): Promise<AgentTab> {
    const { browser, clock } = this.#options;
    const known = this.#tabs.get(id);
    if (!known && (await browser.find(owner, id))) {
      throw new Error("This tab is the user’s own. Open the page without a tabId.");
    }
    await browser.open(owner, id, address, true);
    if (known) return known;
    const opened = await browser.find(owner, id);
    if (!opened) throw new Error("Browser tab unavailable.");
    const tab = new AgentTab(opened, scope, clock);
    opened.chatId = scope.chatId;
    opened.publish();
    this.#tabs.set(id, tab);
    const { view } = opened;
    view.on("destroyed", () => this.#forget(tab, "The browser tab closed."));
    view.on("popup", () => {
      const summary = "Complete the sign-in window to continue.";
      if (tab.active) this.handovers.pause(tab, "login_required", summary);
    });
    view.on("user-input", ({ type }) => {
      // Whoever watches may scroll: only places on the agent's picture are no longer right.
      if (type === "wheel") tab.forgetPicture();
      else if (tab.active && opened.visible) this.takeControl(opened.owner, id);
      else tab.mustLookAgain();
    });
    this.#followDownloads();
    try {
      await tab.attach();
    } catch (error) {
      this.#close(tab, "The browser tab closed.");
      throw error;
    }
    return tab;
  }

  async #step(
    tab: AgentTab,
    name: BrowserToolName,
    args: ReturnType<(typeof browserToolSchemas)[BrowserToolName]["parse"]>,
    signal: AbortSignal,
  ): Promise<BrowserResult> {
    const { handovers } = this;
    if ("summary" in args) {
      // Nothing on the page would tell when the step is done: another document does.
      const notIn = (await tab.risk()) ? undefined : tab.document;
      handovers.pause(tab, args.reason, args.summary, { notIn });
    }
    const seen = name === "browser_open" || name === "browser_snapshot" ? args : {};
    if (tab.handover || !("actions" in args || "paths" in args)) {
      return snapshot(tab, handovers, seen);
    }
    const risk = await tab.risk();
    if (risk) {
      handovers.pause(tab, risk, "Complete this step in Canvas.");
      return snapshot(tab, handovers, {});
    }
    return "actions" in args
      ? runActions(tab, handovers, args.actions, signal)
      : upload(tab, handovers, args);
  }

  /** What needs no answer needs no user either: the agent reads it. */
  #takeQuestion(tab: AgentTab, question: PageQuestion): void {
    if (question.type === "alert") {
      tab.messages.push(question.message);
      question.answer({ yes: true });
      return;
    }
    const goOn = this.#options.hold(tab.chatId);
    void this.handovers.ask(tab, question).finally(goOn);
  }

  #followDownloads(): void {
    this.#forgetDownloads ??= this.#options.browser.session.onDownloadEnded((page, download) => {
      for (const tab of this.#tabs.values()) {
        if (tab.tab.view !== page) continue;
        const { path, type, completed } = download;
        tab.downloads
          .end(path, type, completed)
          .catch(() => tab.log("error", "A browser download failed."));
      }
    });
  }

  #close(tab: AgentTab, reason: string): void {
    this.#forget(tab, reason);
    this.#options.browser.close(tab.tab.owner, tab.tab.id);
  }

  #forget(tab: AgentTab, reason: string): void {
    if (this.#tabs.get(tab.tab.id) === tab) this.#tabs.delete(tab.tab.id);
    this.handovers.end(tab);
    tab.stop(reason);
  }
}

const actionsLeft = (args: unknown, completed: number): PageAction[] =>
  browserToolSchemas.browser_act.parse(args).actions.slice(completed);
