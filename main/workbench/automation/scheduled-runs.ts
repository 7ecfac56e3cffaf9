import { lesserPermission } from "@zundra/protocol/records/choices";
import type { QueuedMessage, QueueState } from "@zundra/protocol/records/queue";
import type { ScheduledTask } from "@zundra/protocol/records/schedules";
import type { ChatQueue } from "../chats/chat-queue.ts";
import type { ChatStore } from "../chats/chat-store.ts";
import type { StagedSelections } from "../chats/staged-selections.ts";
import { chatSelection } from "../chats/staged-selections.ts";
import type { TurnEnd } from "../turns/turn-ends.ts";
import type { SentTurn, Turns } from "../turns/turns.ts";
import type { ScheduleManager } from "./schedule-manager.ts";

export interface ScheduledRunsOptions {
  turns: Turns;
  store: Pick<ChatStore, "open">;
  selections: StagedSelections;
  /** Both are made with functions of this object, so they come later. */
  queue: () => ChatQueue;
  schedules: () => ScheduleManager;
}

/** Runs the prompts of schedules as turns of their chats. */
export class ScheduledRuns {
  readonly #options: ScheduledRunsOptions;

  constructor(options: ScheduledRunsOptions) {
    this.#options = options;
  }

  /** The run waits in the queue while the chat works. */
  readonly dispatch = async (task: ScheduledTask, runId: string) => {
    const { turns, queue } = this.#options;
    const schedule = { taskId: task.id, runId };
    if (turns.isBusy(task.chatId)) {
      queue().enqueueForDelivery({ chatId: task.chatId, text: task.prompt, schedule });
      return "queued" as const;
    }
    await this.#send(task, runId, { text: task.prompt });
    return "dispatched" as const;
  };

  async sendQueued(item: QueuedMessage, run: { taskId: string; runId: string }): Promise<SentTurn> {
    const schedules = this.#options.schedules();
    const task = schedules.get(run.taskId);
    const last = task?.runs?.at(-1);
    const isWaiting = ["queued", "running", "interrupted"].includes(last?.status ?? "");
    if (!task || last?.id !== run.runId || !isWaiting) {
      throw new Error("This scheduled run was cancelled or replaced. Remove it from the queue.");
    }
    try {
      const { text, attachments, id: queueId } = item;
      return await this.#send(task, run.runId, { text, attachments, queueId });
    } catch (error) {
      schedules.completeRun(task.id, run.runId, undefined, "failed", (error as Error).message);
      throw error;
    }
  }

  /** A run that the user took out of the queue won't come any more. */
  readonly queueChanged = ({ chatId, items }: QueueState): void => {
    const schedules = this.#options.schedules();
    const queued = new Set(items.map(({ schedule }) => schedule?.runId));
    for (const task of schedules.list(chatId)) {
      const run = task.runs?.at(-1);
      if (run?.status !== "queued" || queued.has(run.id)) continue;
      const reason = "This run was removed from the chat queue.";
      schedules.completeRun(task.id, run.id, undefined, "interrupted", reason);
    }
  };

  readonly turnEnded = ({ turn }: TurnEnd): void => {
    const { id, scheduleTaskId, scheduleRunId, status, error, agent, model, effort } = turn;
    if (!scheduleTaskId || !scheduleRunId) return;
    const outcome = status === "completed" || status === "failed" ? status : "interrupted";
    const execution = { agent, model, effort };
    const schedules = this.#options.schedules();
    schedules.completeRun(scheduleTaskId, scheduleRunId, id, outcome, error, execution);
  };

  async #send(
    task: ScheduledTask,
    runId: string,
    message: Pick<QueuedMessage, "text"> &
      Partial<Pick<QueuedMessage, "attachments">> & { queueId?: string },
  ): Promise<SentTurn> {
    const { turns, store, selections, schedules } = this.#options;
    const chat = await store.open(task.chatId);
    const own = selections.get(chat) ?? chatSelection(chat);
    const { agent, model, effort } = task;
    const sent = await turns.send(task.chatId, {
      ...message,
      displayText: message.text,
      workflowKind: "schedule",
      schedule: { taskId: task.id, runId },
      selection: {
        ...own,
        agent,
        model,
        effort,
        permission: lesserPermission(task.permission, own.permission ?? "ask"),
      },
    });
    const { turn } = sent;
    schedules().startRun(task.id, runId, turn.id, { agent, model, effort: turn.effort });
    return sent;
  }
}
