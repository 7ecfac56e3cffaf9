import { randomUUID } from "node:crypto";
import { EventEmitter } from "node:events";
import { join } from "node:path";
import {
  buildGoalContinuePrompt,
  buildGoalStartPrompt,
  parseGoalOutcome,
} from "@zundra/protocol/goal-prompts";
import type { GoalInput, GoalState } from "@zundra/protocol/records/goals";
import type { TurnStatus } from "@zundra/protocol/records/turn";
import { trimmedText } from "@zundra/protocol/values";
import { type Clock, systemClock } from "@zundra/system/clock";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { clampMaxIterations, maximumIterations, readGoals, writeGoals } from "./goal-file.ts";

/** Leaves the chat a moment to settle, and the user one to step in. */
const continuationDelayMs = 350;
const addedIterations = 4;

export interface GoalRunnerOptions {
  /** The folder of `goals.json`. */
  root: string;
  /** Whether the chat can't take a turn now. */
  isBusy: (chatId: string) => boolean;
  /** Completes when the turn has started. The chat shows `displayText` as the user's message. */
  sendContinuation: (chatId: string, prompt: string, displayText: string) => Promise<unknown>;
  onProblem: (error: unknown) => void;
  clock?: Clock;
}

/** How a turn of a chat ended. */
export interface GoalTurn {
  chatId: string;
  status: TurnStatus;
  /** What the agent said, with the marks that tell whether the goal is reached. */
  assistantText: string;
  error?: string | undefined;
}

interface GoalEvents {
  changed: [{ chatId: string; goal: GoalState | null }];
}

/**
 * Lets chats work towards goals: after each turn that has not reached its goal, the next one is sent,
 * until the goal is reached, the allowed turns are used up, something fails or the user steps in. A chat
 * has one goal at most.
 */
export class GoalRunner extends EventEmitter<GoalEvents> {
  readonly #options: GoalRunnerOptions;
  readonly #clock: Clock;
  readonly #path: string;
  readonly #goals = new Map<string, GoalState>();
  /** By chat: what takes back the continuation that is about to be sent. */
  readonly #continuations = new Map<string, () => void>();
  #isSuspended = false;

  constructor(options: GoalRunnerOptions) {
    super();
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    const path = (this.#path = join(options.root, "goals.json"));
    const read = () => readGoals(path, this.#time());
    for (const goal of readOrBeginAnew(path, options.onProblem, read)) {
      this.#goals.set(goal.chatId, goal);
    }
  }

  get(chatId: string): GoalState | null {
    return copy(this.#goals.get(chatId));
  }

  list(): GoalState[] {
    return [...this.#goals.values()].map((goal) => ({ ...goal }));
  }

  /** Gives the chat a new goal. The caller sends the first turn. */
  begin(chatId: string, input: GoalInput) {
    const objective = trimmedText(input.objective);
    const criteria = trimmedText(input.criteria);
    if (!objective) throw new Error("Enter a goal objective to start Persistent goal mode.");
    this.#isSuspended = false;
    this.#cancelContinuation(chatId);
    const time = this.#time();
    const goal: GoalState = {
      id: randomUUID(),
      chatId,
      objective,
      ...(criteria && { criteria }),
      maxIterations: clampMaxIterations(input.maxIterations),
      iteration: 1,
      status: "running",
      startedAt: time,
      updatedAt: time,
    };
    this.#goals.set(chatId, goal);
    this.#record(chatId);
    return { goal: { ...goal }, wirePrompt: buildGoalStartPrompt(goal), displayText: objective };
  }

  /** The running turn goes on to its end. */
  pause(chatId: string, reason?: string): GoalState | null {
    const goal = this.#running(chatId);
    if (goal) {
      this.#cancelContinuation(chatId);
      this.#change(goal, { status: "paused", ...(reason && { lastError: reason }) });
    }
    return this.get(chatId);
  }

  /** A goal that has used up its turns gets a few more. */
  resume(chatId: string): GoalState | null {
    this.#isSuspended = false;
    const goal = this.#goals.get(chatId);
    if (goal?.status === "paused" || goal?.status === "failed") {
      const { iteration, maxIterations } = goal;
      const isSpent = iteration >= maxIterations;
      this.#change(goal, {
        status: "running",
        lastError: undefined,
        maxIterations: isSpent
          ? Math.min(maxIterations + addedIterations, maximumIterations)
          : maxIterations,
      });
      if (!this.#options.isBusy(chatId)) this.#continueSoon(chatId);
    }
    return this.get(chatId);
  }

  stop(chatId: string): GoalState | null {
    this.#cancelContinuation(chatId);
    const goal = this.#goals.get(chatId);
    if (goal?.status === "running" || goal?.status === "paused") {
      this.#change(goal, { status: "stopped", completedAt: this.#time() });
    }
    return this.get(chatId);
  }

  /** Whether there was a goal. */
  dismiss(chatId: string): boolean {
    this.#cancelContinuation(chatId);
    const existed = this.#goals.delete(chatId);
    if (existed) this.#record(chatId);
    return existed;
  }

  deleteChat(chatId: string): boolean {
    return this.dismiss(chatId);
  }

  /** Sends nothing more, while the ends of turns are still noted. */
  suspend(): void {
    this.#isSuspended = true;
    this.pauseBetweenTurns();
  }

  /** Goals whose next turn is due wait for the user. */
  pauseBetweenTurns(isMeant: (chatId: string) => boolean = () => true): void {
    for (const chatId of this.#continuations.keys()) {
      if (isMeant(chatId)) this.pause(chatId);
    }
  }

  unsuspend(): void {
    this.#isSuspended = false;
  }

  /** A turn that was due while the chat was busy comes now, unless another has taken its place. */
  onChatIdle(chatId: string): void {
    const isWaiting = this.#running(chatId) && !this.#continuations.has(chatId);
    if (isWaiting && !this.#options.isBusy(chatId)) this.#continueSoon(chatId);
  }

  /** Judges every turn of a chat whose goal is running, whoever sent it. */
  onTurnCompleted({ chatId, status, assistantText, error }: GoalTurn): void {
    const goal = this.#running(chatId);
    if (!goal) return;
    if (status === "interrupted") {
      this.#change(goal, { status: "paused", lastSummary: "Paused after turn was stopped." });
    } else if (status === "failed") {
      const lastError = error || "The turn failed before completing the goal.";
      this.#change(goal, { status: "failed", lastError });
    } else {
      this.#judge(goal, assistantText);
    }
  }

  #judge(goal: GoalState, assistantText: string): void {
    const { completed, summary } = parseGoalOutcome(assistantText);
    const { chatId, iteration, maxIterations } = goal;
    const lastSummary = summary ?? goal.lastSummary;
    if (completed) {
      this.#change(goal, { status: "completed", completedAt: this.#time(), lastSummary });
    } else if (iteration >= maxIterations) {
      const note = `Reached ${maxIterations} iterations. Resume to continue.`;
      this.#change(goal, { status: "paused", lastSummary: note });
    } else {
      this.#change(goal, { lastSummary });
      this.#continueSoon(chatId);
    }
  }

  #continueSoon(chatId: string): void {
    if (this.#isSuspended) {
      this.pause(chatId);
      return;
    }
    this.#cancelContinuation(chatId);
    const cancel = this.#clock.after(continuationDelayMs, () => {
      this.#continuations.delete(chatId);
      void this.#continue(chatId);
    });
    this.#continuations.set(chatId, cancel);
  }

  /** A chat that is busy by now goes on with its goal when it is free. */
  async #continue(chatId: string): Promise<void> {
    const waiting = this.#running(chatId);
    if (!waiting || this.#options.isBusy(chatId)) return;
    const goal = this.#change(waiting, { iteration: waiting.iteration + 1 });
    const { id, iteration, maxIterations } = goal;
    const displayText = `Goal iteration ${iteration}/${maxIterations}: continue toward objective`;
    try {
      await this.#options.sendContinuation(chatId, buildGoalContinuePrompt(goal), displayText);
    } catch (error) {
      const current = this.#running(chatId);
      if (current?.id !== id) return;
      const lastError = (error instanceof Error && error.message) || "Failed to continue goal.";
      this.#change(current, { status: "failed", lastError });
    }
  }

  #running(chatId: string): GoalState | undefined {
    const goal = this.#goals.get(chatId);
    return goal?.status === "running" ? goal : undefined;
  }

  #cancelContinuation(chatId: string): void {
    this.#continuations.get(chatId)?.();
    this.#continuations.delete(chatId);
  }

  #change(goal: GoalState, changes: Partial<GoalState>): GoalState {
    const changed = { ...goal, ...changes, updatedAt: this.#time() };
    this.#goals.set(goal.chatId, changed);
    this.#record(goal.chatId);
    return changed;
  }

  #record(chatId: string): void {
    try {
      writeGoals(this.#path, [...this.#goals.values()]);
    } catch {
      // The goals live on in memory, and the next change writes them all again.
    }
    this.emit("changed", { chatId, goal: this.get(chatId) });
  }

  #time(): string {
    return new Date(this.#clock.now()).toISOString();
  }
}

function copy(goal: GoalState | undefined): GoalState | null {
  return goal ? { ...goal } : null;
}
