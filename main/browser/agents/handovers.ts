import type { BrowserHandover, HandoverDecision } from "@zundra/protocol/records/browser";
import type { PageQuestion } from "@zundra/shell/views";
import type { Clock } from "@zundra/system/clock";
import { withLimits } from "@zundra/system/limits";
import { randomUUID } from "node:crypto";
import type { OpenWindow } from "../../open-windows.ts";
import type { AgentTab, Handover } from "./agent-tab.ts";
import type { HandoverReason } from "./browser-tools.ts";

export interface HandoversOptions {
  clock: Clock;
  tabs: () => Iterable<AgentTab>;
  /** Shows the tab, in the window that has it. */
  bringForward: (tab: AgentTab) => void;
  /** Tells the user what is asked of them, and that it is no longer. */
  tell: (notice: BrowserHandover) => void;
}

const checkMs = 1000;
/** So many checks in a row must find nothing more to do. */
const quietChecks = 2;
const done = "The human step is complete.";

/** Steps of which no agent sees anything. */
const protectedReasons: ReadonlySet<HandoverReason> = new Set([
  "login_required",
  "verification_required",
  "payment_handover",
]);
export const isProtected = ({ handover }: AgentTab): boolean =>
  handover !== undefined && protectedReasons.has(handover.reason);

/** Pages that wait for their user, and agents that wait for them. */
export class Handovers {
  readonly #options: HandoversOptions;
  readonly #waiting = new Map<string, Set<(decision: HandoverDecision) => void>>();

  constructor(options: HandoversOptions) {
    this.#options = options;
  }

  /** A page that waits already goes on waiting for the same. */
  pause(
    tab: AgentTab,
    reason: HandoverReason,
    summary: string,
    more: Pick<Handover, "notIn" | "question"> = {},
  ): void {
    if (tab.handover) return;
    tab.handover = { id: randomUUID(), reason, summary, ...more };
    tab.approval = undefined;
    tab.tellDriver();
    const { notice } = tab;
    if (notice) this.#options.tell(notice);
  }

  /** Its user answers with the card, or in the page. */
  async ask(tab: AgentTab, question: PageQuestion): Promise<void> {
    question.show();
    this.pause(tab, "action_approval", question.message, { question });
    const { yes } = await question.settled;
    if (tab.handover?.question === question) this.#finish(tab, yes ? "continue" : "cancel");
  }

  /** Gives what the user has decided. A step that only they can do also ends when it is seen to be done. */
  async wait(chatId: string, id: string, signal: AbortSignal): Promise<HandoverDecision> {
    signal.throwIfAborted();
    // Somebody was quicker than the agent's last look at the page.
    const decided = Array.from(this.#options.tabs(), (tab) => tab.decided);
    const early = decided.find((last) => last?.id === id);
    if (early) return early.decision;
    const tab = this.#find(chatId, id);
    if (!tab) throw new Error("This handover is no longer active.");
    const waiting = this.#waiting.get(id) ?? new Set();
    this.#waiting.set(id, waiting);
    let decide!: (decision: HandoverDecision) => void;
    const answer = new Promise<HandoverDecision>((resolve) => (decide = resolve));
    waiting.add(decide);
    const stopWatching = this.#watch(tab, id);
    try {
      return await withLimits({ signal }, () => answer);
    } finally {
      stopWatching();
      waiting.delete(decide);
      if (waiting.size === 0) this.#waiting.delete(id);
    }
  }

  /** False when the answer is for nothing that waits, or the page still needs its user. */
  async resolve(
    chatId: string,
    id: string,
    decision: unknown,
    accountId: string,
    news?: string,
  ): Promise<boolean> {
    const tab = this.#find(chatId, id, accountId);
    if (!tab || (decision !== "continue" && decision !== "cancel")) return false;
    const question = tab.handover?.question;
    if (question) {
      this.#finish(tab, decision);
      question.answer({ yes: decision === "continue", text: question.suggestion });
      return true;
    }
    if (decision === "continue" && (tab.hasPopups || (await tab.risk()))) return false;
    const { handover } = tab;
    if (handover?.id !== id) return false;
    const isApproved = decision === "continue" && handover.reason === "action_approval";
    if (!isApproved) tab.approval = undefined;
    if (handover.reason === "user_takeover") tab.mustLookAgain();
    this.#finish(tab, decision, news);
    tab.setAutomation(decision === "continue");
    return true;
  }

  /**
   * A page can't leave its window without being loaded anew: that window comes forward. False when nothing waits any
   * more.
   */
  reveal(window: OpenWindow, chatId: string, id: string, accountId: string): boolean {
    const tab = this.#find(chatId, id, accountId);
    if (!tab) return false;
    if (tab.tab.owner !== window) this.#options.bringForward(tab);
    return true;
  }

  /** What is still asked of the chat's user. */
  waitingIn(chatId: string): BrowserHandover[] {
    return [...this.#options.tabs()].flatMap(({ notice }) =>
      notice?.chatId === chatId ? [notice] : [],
    );
  }

  /** Nobody is asked any more. */
  end(tab: AgentTab): void {
    tab.approval = undefined;
    tab.handover?.question?.answer({ yes: false });
    this.#finish(tab, "cancel");
  }

  #find(chatId: string, id: string, accountId?: string): AgentTab | undefined {
    for (const tab of this.#options.tabs()) {
      const isAccount = accountId === undefined || tab.scope.accountId === accountId;
      if (tab.chatId === chatId && tab.handover?.id === id && isAccount) return tab;
    }
    return undefined;
  }

  #finish(tab: AgentTab, decision: HandoverDecision, summary = tab.handover?.summary ?? ""): void {
    const { notice } = tab;
    tab.handover = undefined;
    if (!notice) return;
    tab.tellDriver();
    tab.decided = { id: notice.id, decision };
    this.#options.tell({ ...notice, summary, resolved: decision });
    for (const decide of Array.from(this.#waiting.get(notice.id) ?? [])) decide(decision);
  }

  #watch(tab: AgentTab, id: string): () => void {
    const { clock } = this.#options;
    let quiet = 0;
    let isOver = false;
    let cancel: (() => void) | undefined;
    const check = async () => {
      quiet = (await this.#isDone(tab, id).catch(() => false)) ? quiet + 1 : 0;
      if (quiet >= quietChecks && !isOver) {
        const { chatId, scope } = tab;
        await this.resolve(chatId, id, "continue", scope.accountId, done).catch(() => false);
      }
      if (!isOver) again();
    };
    const again = () => (cancel = clock.after(checkMs, () => void check()));
    again();
    return () => {
      isOver = true;
      cancel?.();
    };
  }

  async #isDone(tab: AgentTab, id: string): Promise<boolean> {
    const { handover, document } = tab;
    if (handover?.id !== id || !isProtected(tab) || handover.notIn === document) return false;
    return !tab.tab.view.loading && !tab.hasPopups && !(await tab.risk());
  }
}
