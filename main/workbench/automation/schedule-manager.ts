import { randomUUID } from "node:crypto";
import { EventEmitter } from "node:events";
import { join } from "node:path";
import { parseScheduleWithPrompt } from "@zundra/gateway/schedule-input";
import { errorMarker } from "@zundra/protocol/error-markers";
import type {
  ScheduledTask,
  SchedulePromptInfo,
  ScheduleRun,
} from "@zundra/protocol/records/schedules";
import { type Clock, systemClock } from "@zundra/system/clock";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import {
  editedTask,
  newTask,
  type ScheduleChanges,
  type ScheduleTaskInput,
  switchedTask,
  triggerOf,
} from "./schedule-edits.ts";
import { ScheduleFile } from "./schedule-file.ts";
import {
  inOrder,
  inTimeZone,
  isUnderWay,
  keptRuns,
  noSchedules,
  receiptKey,
  readSchedules,
  type ScheduleDocument,
  withNextRuns,
  withReceipt,
  withoutPreparation,
  writeSchedules,
} from "./schedule-records.ts";
import { currentTimeZone, dueTime, laterRun, runAfterClockChange } from "./schedule-timing.ts";

const messages = {
  notSaved: "Scheduled tasks could not be saved. Check local storage before retrying.",
  notFound: "Scheduled task not found.",
  removed: "This submitted schedule was removed.",
};

export interface ScheduleManagerOptions {
  /** The folder of `schedules.json`. */
  root: string;
  /** Gives "queued" when the prompt waits behind other work of the chat, "dispatched" when it was sent. */
  dispatch: (task: ScheduledTask, runId: string) => Promise<"queued" | "dispatched">;
  /** Nothing runs while nobody is signed in: what is due waits until somebody is. */
  isSignedIn?: () => boolean;
  /** For a moment no agent can begin, as while a key is changed. What is due waits for it, too. */
  isHeld?: () => boolean;
  tickMs?: number;
  onProblem: (error: unknown) => void;
  clock?: Clock;
}

/** On some systems it takes 15 ms. */
const zoneReadingMs = 60_000;

/** What carried a run out. */
export type ScheduleExecution = Pick<ScheduleRun, "agent" | "model" | "effort">;

interface ScheduleEvents {
  changed: [ScheduledTask[]];
  problem: [string];
}

/**
 * The scheduled tasks of all chats, and the ticker that runs them at their time while the program is open.
 * A run is saved together with the task's next time before its prompt goes out, so that neither a crash
 * nor a full disk can make it go out twice.
 */
export class ScheduleManager extends EventEmitter<ScheduleEvents> {
  readonly #options: ScheduleManagerOptions;
  readonly #clock: Clock;
  readonly #file: ScheduleFile;
  /** Its tasks are never changed in place, only replaced. */
  #document: ScheduleDocument;
  readonly #firing = new Set<string>();
  readonly #tickMs: number;
  #isStopped = false;
  #cancelTick: (() => void) | undefined;
  #lastTick: number;
  #zoneReadAt: number;

  constructor(options: ScheduleManagerOptions) {
    super();
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    this.#tickMs = Math.max(options.tickMs ?? 5000, 1000);
    this.#lastTick = this.#clock.now();
    this.#zoneReadAt = this.#lastTick;
    const path = join(options.root, "schedules.json");
    this.#file = new ScheduleFile(path);
    this.#document = readOrBeginAnew(path, options.onProblem, () => {
      const text = this.#file.read();
      return text === undefined ? noSchedules() : readSchedules(text, this.#clock.now());
    });
    this.#awaitTick();
  }

  /** Whether tasks run, and new ones are taken. */
  get isOpen(): boolean {
    return !this.#isStopped && this.#options.isSignedIn?.() !== false;
  }

  /** The next to run comes first, tasks without a next time last. */
  list(chatId?: string): ScheduledTask[] {
    const tasks = inOrder(this.#document.tasks);
    return structuredClone(chatId ? tasks.filter((task) => task.chatId === chatId) : tasks);
  }

  get(id: string): ScheduledTask | undefined {
    return structuredClone(this.#document.tasks.get(id));
  }

  create(input: ScheduleTaskInput): ScheduledTask {
    const now = this.#planningTime();
    const { tasks, receipts } = this.#document;
    const task = newTask(input, now);
    this.#save({
      tasks: new Map(tasks).set(task.id, task),
      receipts: input.submissionKey
        ? withReceipt(receipts, receiptKey(input.chatId, input.submissionKey), task.id)
        : receipts,
    });
    return structuredClone(task);
  }

  /** Reads a line such as "in 15m check tests". */
  createFromText(
    text: string,
    fields: Omit<ScheduleTaskInput, "prompt" | "kind" | "scheduleText">,
  ): ScheduledTask {
    const schedule = parseScheduleWithPrompt(text, this.#clock.now());
    if (schedule) {
      return this.create({ ...fields, ...triggerOf(schedule), prompt: schedule.prompt });
    }
    throw new Error(
      `${errorMarker("schedule-parse")} Could not parse schedule. Try "1分钟后和我说你好", "每30分钟检查构建", ` +
        `"每天 09:00 汇总进度", or "in 15m check tests".`,
    );
  }

  update(id: string, changes: ScheduleChanges): ScheduledTask {
    const now = this.#planningTime();
    const task = this.#needed(id);
    if (task.preparingPrompt) {
      throw new Error("Wait for instruction preparation before editing this task.");
    }
    return this.#replace(editedTask(task, changes, now));
  }

  setEnabled(id: string, enabled: boolean): ScheduledTask {
    const now = this.#planningTime();
    return this.#replace(switchedTask(this.#needed(id), enabled, now));
  }

  delete(id: string): boolean {
    return this.#remove((task) => task.id === id);
  }

  deleteForChat(chatId: string): void {
    this.#remove((task) => task.chatId === chatId);
  }

  /** The task that an earlier submission with this key made; fails when it has been deleted since. */
  submission(chatId: string, key: string): ScheduledTask | undefined {
    const id = this.#document.receipts.get(receiptKey(chatId, key));
    return id === undefined ? undefined : structuredClone(this.#submitted(chatId, id));
  }

  /** Answers a repeated request with the task that it made the first time. */
  acceptDuplicate({ id, chatId }: ScheduledTask, key?: string): ScheduledTask {
    const task = this.#submitted(chatId, id);
    const { receipts } = this.#document;
    if (key && receipts.get(receiptKey(chatId, key)) !== id) {
      this.#save({ receipts: withReceipt(receipts, receiptKey(chatId, key), id) });
    }
    return { ...structuredClone(task), alreadyScheduled: true };
  }

  finishPreparation(
    id: string,
    prompt: string,
    promptInfo: SchedulePromptInfo,
  ): ScheduledTask | undefined {
    const task = this.#document.tasks.get(id);
    if (!task?.preparingPrompt) return undefined;
    return this.#replace({ ...task, prompt, promptInfo, preparingPrompt: undefined });
  }

  interruptPreparation(id: string): void {
    const task = this.#document.tasks.get(id);
    if (!task?.preparingPrompt) return;
    const note = "Instruction preparation stopped. Review this task before running it.";
    this.#replace(withoutPreparation(task, note));
  }

  /** A turn carries the run from now on. */
  startRun(taskId: string, runId: string, turnId: string, execution: ScheduleExecution): void {
    const run = this.#run(taskId, runId);
    if (!run || !(isUnderWay(run) || run.status === "interrupted")) return;
    const started = { ...execution, turnId, status: "running", finishedAt: undefined } as const;
    this.#changeRun(taskId, runId, { ...started, error: undefined }, "running");
  }

  completeRun(
    taskId: string,
    runId: string,
    turnId: string | undefined,
    status: "completed" | "failed" | "interrupted",
    error?: string,
    execution: ScheduleExecution = {},
  ): void {
    const run = this.#run(taskId, runId);
    if (!run || !isUnderWay(run)) return;
    const { agent = run.agent, model = run.model, effort = run.effort } = execution;
    const finishedAt = this.#timeText();
    const ended = { agent, model, effort, turnId: turnId ?? run.turnId, status, finishedAt, error };
    this.#changeRun(taskId, runId, ended, status);
  }

  /** Completes when the run was handed on. A paused task stays paused, a recurring one keeps its time. */
  async runNow(id: string): Promise<ScheduledTask> {
    const task = this.#needed(id);
    if (task.preparingPrompt) {
      throw new Error("This task is still preparing its execution prompt.");
    }
    const isUsedUp = task.enabled && task.kind === "once";
    await this.#fire(task, isUsedUp ? used(task) : task);
    return structuredClone(this.#document.tasks.get(id) ?? task);
  }

  /** Runs every task that is due, one after the other. */
  async tick(now = this.#clock.now()): Promise<void> {
    if (this.#isStopped) return;
    this.#planAgain(now);
    this.#lastTick = now;
    if (!this.#mayRun) return;
    const due = [...this.#document.tasks.values()].filter((task) => isDue(task, now));
    for (const { id } of due) {
      const task = this.#document.tasks.get(id);
      // An earlier one may have taken long to hand over.
      if (!task || !isDue(task, now) || !this.#mayRun) continue;
      const next = laterRun(task, now);
      const dueAt = task.nextRunAt ? dueTime(task, new Date(task.nextRunAt)) : undefined;
      await this.#fire(task, next === undefined ? used(task) : { ...task, nextRunAt: next }, dueAt);
    }
  }

  stop(): void {
    this.#isStopped = true;
    this.#cancelTick?.();
    this.#cancelTick = undefined;
  }

  resume(): void {
    if (!this.#isStopped) return;
    this.#isStopped = false;
    this.#awaitTick();
  }

  get #mayRun(): boolean {
    return this.isOpen && !this.#options.isHeld?.();
  }

  #awaitTick(): void {
    this.#cancelTick = this.#clock.after(this.#tickMs, () => {
      // The next tick comes on time even while this one waits for a chat.
      this.#awaitTick();
      this.tick().catch(() => this.emit("problem", messages.notSaved));
    });
  }

  /** Does nothing while an earlier run of the task is under way: a recurring task then stays due. */
  async #fire(task: ScheduledTask, afterwards: ScheduledTask, dueAt?: string): Promise<void> {
    const { id, runs = [], runCount } = task;
    if (this.#firing.has(id) || runs.some(isUnderWay)) return;
    this.#firing.add(id);
    try {
      const startedAt = this.#timeText();
      const run: ScheduleRun = {
        id: randomUUID(),
        status: "running",
        startedAt,
        ...(dueAt && { dueAt }),
      };
      const fired = this.#replace({
        ...afterwards,
        runs: [...runs, run].slice(-keptRuns),
        runCount: runCount + 1,
        lastRunAt: startedAt,
        lastStatus: "running",
        lastError: undefined,
      });
      await this.#dispatch(fired, run.id);
    } finally {
      this.#firing.delete(id);
    }
  }

  async #dispatch(task: ScheduledTask, runId: string): Promise<void> {
    let outcome: "queued" | "dispatched";
    try {
      outcome = await this.#options.dispatch(task, runId);
    } catch (error) {
      const message = (error instanceof Error && error.message) || "Scheduled run failed.";
      this.completeRun(task.id, runId, undefined, "failed", message);
      return;
    }
    const run = this.#run(task.id, runId);
    // The turn may have begun, or even ended, before this was known.
    if (run?.status !== "running" || run.turnId) return;
    this.#changeRun(
      task.id,
      runId,
      { status: outcome === "queued" ? outcome : "running" },
      outcome,
    );
  }

  /** After the computer's clock was set back, or it has moved to another time zone. */
  #planAgain(now: number): void {
    if (now < this.#lastTick) {
      const planned = withNextRuns(this.#document, (task) => runAfterClockChange(task, now));
      if (planned !== this.#document) this.#save(planned);
    }
    if (Math.abs(now - this.#zoneReadAt) >= zoneReadingMs) this.#readZone(now);
  }

  /** What is planned by hand is planned in the zone of now, as all that stands beside it. */
  #planningTime(): number {
    const now = this.#clock.now();
    this.#readZone(now);
    return now;
  }

  #readZone(now: number): void {
    this.#zoneReadAt = now;
    const planned = inTimeZone(this.#document, currentTimeZone(), now);
    if (planned !== this.#document) this.#save(planned);
  }

  #changeRun(
    taskId: string,
    runId: string,
    changes: Partial<ScheduleRun>,
    lastStatus: ScheduledTask["lastStatus"],
  ): void {
    const task = this.#needed(taskId);
    const runs = task.runs?.map((run) => (run.id === runId ? { ...run, ...changes } : run));
    const changed = { ...task, runs, lastStatus, lastError: changes.error };
    const tasks = new Map(this.#document.tasks).set(taskId, changed);
    // What has become of a run is so, saved or not: its task would otherwise wait for it for ever.
    this.#document = { ...this.#document, tasks };
    this.#save({});
  }

  #run(taskId: string, runId: string): ScheduleRun | undefined {
    return this.#document.tasks.get(taskId)?.runs?.find(({ id }) => id === runId);
  }

  #submitted(chatId: string, id: string): ScheduledTask {
    const task = this.#document.tasks.get(id);
    if (task?.chatId !== chatId) throw new Error(messages.removed);
    return task;
  }

  #needed(id: string): ScheduledTask {
    const task = this.#document.tasks.get(id);
    if (!task) throw new Error(messages.notFound);
    return task;
  }

  #replace(task: ScheduledTask): ScheduledTask {
    this.#save({ tasks: new Map(this.#document.tasks).set(task.id, task) });
    return structuredClone(task);
  }

  #remove(isUnwanted: (task: ScheduledTask) => boolean): boolean {
    const { tasks } = this.#document;
    const kept = [...tasks].filter(([, task]) => !isUnwanted(task));
    if (kept.length === tasks.size) return false;
    this.#save({ tasks: new Map(kept) });
    return true;
  }

  /** What a user or agent wants, but can't be saved, doesn't happen. */
  #save(changes: Partial<ScheduleDocument>): void {
    const document = { ...this.#document, ...changes };
    this.#file.write(writeSchedules(document));
    this.#document = document;
    this.emit("changed", this.list());
  }

  #timeText(): string {
    return new Date(this.#clock.now()).toISOString();
  }
}

function isDue(task: ScheduledTask, now: number): boolean {
  if (!task.enabled || task.preparingPrompt || !task.nextRunAt) return false;
  return Date.parse(task.nextRunAt) <= now;
}

/** A task that runs once is paused by its run. */
function used(task: ScheduledTask): ScheduledTask {
  return { ...task, enabled: false, nextRunAt: null };
}
