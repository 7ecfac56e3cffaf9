import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { settlesWithin } from "@zundra/system/limits";
import { isNativeAgent } from "./agents/chat-routing.ts";
import type { GoalRunner } from "./automation/goal-runner.ts";
import type { ScheduleManager } from "./automation/schedule-manager.ts";
import type { ChatQueue } from "./chats/chat-queue.ts";
import type { ChatReports } from "./chats/chat-reports.ts";
import type { ChatStore } from "./chats/chat-store.ts";
import type { ChatTitles } from "./chats/chat-titles.ts";
import type { CheckpointStore } from "./checkpoints/checkpoint-store.ts";
import type { InferenceGate } from "./inference-gate.ts";
import type { ProgramTools } from "./tools/turn-tools.ts";
import type { SideQuestions } from "./turns/side-questions.ts";
import type { AgentRoom } from "./turns/turn-neighbours.ts";
import type { Turns } from "./turns/turns.ts";
import type { UsageStore } from "./usage/usage-store.ts";

/** An agent that needs longer to end its turn is ended with it. */
const turnEndMs = 5000;

export interface EndingOptions {
  gate: InferenceGate;
  agents: AgentRoom;
  tools: ProgramTools;
  turns: Turns;
  titles: ChatTitles;
  reports: ChatReports;
  queue: ChatQueue;
  goals: GoalRunner;
  schedules: ScheduleManager;
  checkpoints: CheckpointStore;
  store: ChatStore;
  usage: UsageStore;
  sideQuestions: SideQuestions;
  emit: (event: WorkbenchEvent) => void;
}

/** Ends everything that is at work, or what runs on Google's side alone. The Workbench serves on afterwards. */
export class Ending {
  readonly #options: EndingOptions;
  #stopping: Promise<void> | undefined;
  #stoppingInference: Promise<void> | undefined;

  constructor(options: EndingOptions) {
    this.#options = options;
  }

  get isStopping(): boolean {
    return this.#stopping !== undefined;
  }

  /** Settles when nothing runs any more and every history is on disk. Then fails with what didn't stop cleanly. */
  stop(): Promise<void> {
    this.#stopping ??= this.#stop().finally(() => (this.#stopping = undefined));
    return this.#stopping;
  }

  /** For a changed key: ends what was paid with the old one. Turns on the user's own accounts go on. */
  stopInference(): Promise<void> {
    if (this.#stopping) return this.#stopping;
    this.#stoppingInference ??= this.#stopInference().finally(
      () => (this.#stoppingInference = undefined),
    );
    return this.#stoppingInference;
  }

  /** Somebody has signed in, or there is another key: what was held back goes on. */
  refreshCredentials(): void {
    this.#options.goals.unsuspend();
    this.#options.schedules.resume();
  }

  async #stop(): Promise<void> {
    const { gate, agents, tools, turns, titles, reports, store, usage, sideQuestions } =
      this.#options;
    const reopen = [gate.close(), turns.close()];
    try {
      this.#holdAutomation();
      await this.#stoppingInference?.catch(() => undefined);
      await settlesWithin(turns.stopAll(isAny), turnEndMs);
      const ends = [sideQuestions.stop(), titles.stop(), agents.stop(), tools.stop()];
      const failures = await failuresOf(ends);
      // Whoever could not end a turn is gone by now.
      await turns.abandon(isAny);
      reports.stop();
      await this.#options.checkpoints.stop();
      failures.push(...(await failuresOf([store.flush(), usage.flush()])));
      throwAll(failures, "One or more agent runtimes failed to stop cleanly.");
    } finally {
      for (const open of reopen) open();
    }
  }

  async #stopInference(): Promise<void> {
    const { gate, agents, tools, turns, titles, store, sideQuestions } = this.#options;
    const reopen = gate.close();
    try {
      await settlesWithin(turns.stopAll(isPaidByKey), turnEndMs);
      await sideQuestions.stop({ isGoogle: true });
      const ends = [titles.stop(), agents.stopInference(), tools.stopInference()];
      const failures = await failuresOf(ends);
      await turns.abandon(isPaidByKey);
      failures.push(...(await failuresOf([store.flush()])));
      throwAll(failures, "One or more Google inference runtimes failed to stop cleanly.");
    } finally {
      reopen();
    }
  }

  #holdAutomation(): void {
    const { queue, goals, schedules, emit } = this.#options;
    try {
      queue.suspend();
    } catch {
      emit({ type: "queue-problem" });
    }
    goals.suspend();
    schedules.stop();
  }
}

const isAny = () => true;

const isPaidByKey = (turn: TurnRecord) =>
  !isNativeAgent(turn) && turn.billingSource !== "google-subscription";

async function failuresOf(ends: Promise<unknown>[]): Promise<unknown[]> {
  const results = await Promise.allSettled(ends);
  return results.flatMap((result) => (result.status === "rejected" ? [result.reason] : []));
}

function throwAll(failures: readonly unknown[], message: string): void {
  if (failures.length > 0) throw new AggregateError(failures, message);
}
