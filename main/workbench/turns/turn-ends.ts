import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { stripGoalControlTokens } from "@zundra/protocol/turn-text";
import type { LiveTurn, TurnOutcome } from "./live-turn.ts";
import { settleItems } from "./turn-events.ts";
import type { TurnSurroundings } from "./turn-surroundings.ts";
import { usageOfTurn } from "./turn-usage.ts";

/** How a turn ended, for those who wait for it. */
export interface TurnEnd {
  chat: ChatRecord;
  turn: TurnRecord;
  /** For what follows in the chat: a turn that made room for a message counts as completed. */
  status: TurnOutcome["status"];
  /** All that the agent said, with the marks that tell whether a goal is reached. */
  assistantText: string;
}

/**
 * Ends turns, all in one way: last the agent's events, then the record of what it changed, then the turn itself
 * together with the chat, and only then does anybody hear of it who may send the next message.
 */
export class TurnEnds {
  readonly #around: TurnSurroundings;
  readonly #listeners: ((end: TurnEnd) => void)[] = [];
  /** What is still to do for turns that have ended: tools to give back, usage to record. */
  readonly #following = new Set<Promise<unknown>>();

  constructor(surroundings: TurnSurroundings) {
    this.#around = surroundings;
  }

  listen(listener: (end: TurnEnd) => void): void {
    this.#listeners.push(listener);
  }

  /** The first outcome counts. `leave` is called in the moment in which the chat is free. */
  end(live: LiveTurn, outcome: TurnOutcome, leave: () => void): Promise<void> {
    if (!live.outcome) {
      live.outcome = { status: outcome.status, error: outcome.error };
      void this.#settle(live, live.outcome, leave)
        .catch((error: unknown) => {
          // Whatever went wrong, the chat must not wait for this turn.
          leave();
          this.#around.onProblem(error);
        })
        .then(() => live.settle());
    }
    return live.ended;
  }

  /** Settles when nothing is left to do for turns that have ended. */
  async settled(): Promise<void> {
    while (this.#following.size > 0) await Promise.all(this.#following);
  }

  /** Enters an ended turn into the ledger. Later reports of the same turn add to it. */
  recordUsage(chat: ChatRecord, turn: TurnRecord): void {
    const { usage, emit } = this.#around;
    const recorded = usage.recordTurn(usageOfTurn(chat, turn)).then(
      () => emit({ type: "usage-updated" }),
      () => emit({ type: "usage-problem" }),
    );
    this.#follow(recorded);
  }

  async #settle(live: LiveTurn, { status, error }: TurnOutcome, leave: () => void): Promise<void> {
    const { chat, turn, runtime } = live;
    this.#around.requests.closeTurn(turn);
    this.#giveToolsBack(chat.id, turn.id);
    await this.#recordFiles(live);

    const { assistantText, cleaned } = takeAssistantText(turn);
    const settled = settleItems(turn, status);
    turn.status = status;
    turn.completedAt = new Date().toISOString();
    delete turn.retry;
    if (error) turn.error = error;
    // What was added to a turn that breaks off may never have reached the model: it is told once more.
    const isSeen = status === "completed" || !hasAdditions(turn);
    if (live.isWithAgent && isSeen) runtime.sessions.seen(chat, turn);
    chat.status = status === "failed" ? "error" : "idle";
    leave();
    this.#around.reports.happened(chat, turn, [...cleaned, ...settled]);

    this.recordUsage(chat, turn);
    const madeRoom = live.makesRoom && status === "interrupted";
    this.#tell({ chat, turn, status: madeRoom ? "completed" : status, assistantText });
  }

  async #recordFiles({ chat, turn, isRecorded, writing }: LiveTurn): Promise<void> {
    const { checkpoints, onProblem } = this.#around;
    if (!isRecorded) {
      // An agent that never got its prompt has changed nothing.
      checkpoints.discardActiveTurn(chat.id);
      return;
    }
    try {
      const { cwd = "", scope = "scratch" } = chat;
      await checkpoints.finalizeTurn(chat.id, turn, cwd, scope, writing);
    } catch (error) {
      onProblem(error);
    }
  }

  #giveToolsBack(chatId: string, turnId: string): void {
    const { tools, emit } = this.#around;
    if (!tools) return;
    const message = "A background tool is still finishing up. Please try again in a moment.";
    this.#follow(tools.end(chatId, turnId).catch(() => emit({ type: "media-error", message })));
  }

  /** `work` never fails. */
  #follow(work: Promise<unknown>): void {
    this.#following.add(work);
    void work.finally(() => this.#following.delete(work));
  }

  #tell(end: TurnEnd): void {
    for (const listener of this.#listeners) {
      try {
        listener(end);
      } catch (error) {
        this.#around.onProblem(error);
      }
    }
  }
}

const hasAdditions = ({ items }: TurnRecord) =>
  items.filter(({ type }) => type === "userMessage").length > 1;

/** All that the agent said. The marks for goals are for nobody else, so they don't stay in the turn. */
function takeAssistantText({ items }: TurnRecord) {
  const messages = items.filter(({ type }) => type === "agentMessage");
  const assistantText = messages.map((item) => item.text ?? "").join("\n\n");
  const cleaned = messages.filter((item) => {
    const { text = "" } = item;
    const shown = stripGoalControlTokens(text, false);
    if (shown !== text) item.text = shown;
    return shown !== text;
  });
  return { assistantText, cleaned };
}
