import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { GoalInput, GoalState } from "@zundra/protocol/records/goals";
import { UserError } from "@zundra/protocol/user-error";
import type { ChatReports } from "../chats/chat-reports.ts";
import type { TurnEnd } from "../turns/turn-ends.ts";
import type { Turns } from "../turns/turns.ts";
import type { GoalRunner } from "./goal-runner.ts";

export interface GoalsOptions {
  runner: GoalRunner;
  turns: Turns;
  reports: ChatReports;
  /** Ends what is at work in the chat. */
  interrupt: (chatId: string) => Promise<void>;
  onProblem: (error: unknown) => void;
}

/** Starts goals with a first turn, tells the runner how the turns end, and stops goals with their last. */
export class Goals {
  readonly #options: GoalsOptions;

  constructor(options: GoalsOptions) {
    this.#options = options;
  }

  async start(chatId: string, input: GoalInput): Promise<{ chat: ChatRecord; goal: GoalState }> {
    const { runner, turns } = this.#options;
    // Its goal would be lost to one that can't begin.
    if (turns.isBusy(chatId)) throw new UserError("error.waitForTurn");
    const { goal, wirePrompt: text, displayText } = runner.begin(chatId, input);
    try {
      const { chat } = await turns.send(chatId, { text, displayText, workflowKind: "goal" });
      return { chat, goal: runner.get(chatId) ?? goal };
    } catch (error) {
      runner.pause(chatId, (error as Error).message);
      throw error;
    }
  }

  /** Also ends the turn that works towards the goal; a goal that only waits leaves the chat alone. */
  async stop(chatId: string): Promise<GoalState | null> {
    const { runner, turns, interrupt, onProblem } = this.#options;
    const isRunning = runner.get(chatId)?.status === "running";
    const goal = runner.stop(chatId);
    const isGoalTurn = turns.running(chatId)?.turn.workflowKind === "goal";
    if (isGoalTurn || (isRunning && turns.isBusy(chatId))) await interrupt(chatId).catch(onProblem);
    return goal;
  }

  readonly turnEnded = ({ chat, turn, status, assistantText }: TurnEnd): void => {
    const { runner, reports } = this.#options;
    const wasRunning = runner.get(chat.id)?.status === "running";
    runner.onTurnCompleted({ chatId: chat.id, status, assistantText, error: turn.error });
    const goal = runner.get(chat.id);
    if (!wasRunning || goal?.status !== "completed") return;
    turn.goalCompleted = { iterations: goal.iteration, durationSec: secondsOf(goal) };
    reports.happened(chat, turn);
  };
}

function secondsOf({ startedAt, completedAt }: GoalState): number {
  const end = Date.parse(completedAt ?? "") || Date.now();
  const seconds = Math.round((end - Date.parse(startedAt)) / 1000);
  return Math.max(1, seconds || 1);
}
