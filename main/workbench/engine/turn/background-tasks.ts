import { constants, lstatSync, realpathSync } from "node:fs";
import { open } from "node:fs/promises";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";
import { type Clock, steadyClock } from "@zundra/system/clock";
import { isInside } from "../../../files/inside.ts";
import { stepStatus } from "../history/step-items.ts";
import { within } from "../history/step-results.ts";
import { engineFolders } from "../home/private-files.ts";
import type { AgentTaskReport } from "../../contracts/runtime-contract.ts";
import type { EngineWork } from "./engine-work.ts";

type Fields = Record<string, unknown>;

interface KnownTask extends Fields {
  taskId: string;
  /** As it was shown last. */
  status: string;
}

/** In characters, and of a log in bytes. */
const longestOutput = 1_000_000;
const longestId = 512;
const withoutFollowing =
  constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
const stopMs = 3000;
const pauseMs = 75;

const texts = {
  disconnected: "This task is no longer connected.",
  noShell: "Choose a shell task from this chat.",
  changed: "The background task changed. Refresh the task list.",
  unknown: "Unknown task action.",
  noStep: "This task did not return an execution step.",
  strayLog: "The task log is outside its private runtime.",
};

/** Commands that go on while the agent does something else. */
export class BackgroundTasks {
  readonly #work: EngineWork;
  readonly #clock: Clock;
  readonly #tasks = new Map<string, KnownTask>();

  constructor(work: EngineWork) {
    this.#work = work;
    this.#clock = work.options.clock ?? steadyClock;
  }

  /** What the engine tells of tasks, each with its step where that is known. */
  hear(update: unknown): void {
    const tasks = isRecord(update) ? recordsIn(update.backgroundTasks) : [];
    for (const { taskSnapshot, step } of tasks) {
      if (isRecord(taskSnapshot)) this.#show(taskSnapshot, isRecord(step) ? step : {});
    }
  }

  /** Fails with a sentence when the engine can't be asked. */
  async refresh(): Promise<void> {
    const { session } = this.#work;
    const control = await session.control.open();
    const { tasks } = await control.invoke("ListBackgroundTasks", {});
    for (const { conversationId, task } of recordsIn(tasks)) {
      if (conversationId === session.id && isRecord(task)) this.#show(task, {});
    }
  }

  /** Reads what a command has printed, or stops it. */
  async act(taskId: string, action: string): Promise<AgentTaskReport> {
    if (!this.#work.isActive) throw new Error(texts.disconnected);
    await this.refresh();
    const task = this.#tasks.get(taskId);
    const { stepIndex, toolName, logUri }: Fields = task ?? {};
    const isShell = toolName === "run_command" && Number.isSafeInteger(stepIndex);
    if (!task || !isShell || (stepIndex as number) < 0) throw new Error(texts.noShell);
    const index = stepIndex as number;
    let step = await this.#readStep(index, taskId);
    if (action === "stop") step = await this.#stop(index, taskId);
    else if (action !== "output") throw new Error(texts.unknown);
    if (!step) throw new Error(texts.noStep);
    const output = (await this.#readLog(textOf(logUri), index)) ?? shellOutput(step);
    const { userRejected } = within(step, "runCommand");
    const status = userRejected ? "declined" : stepStatus(step);
    const truncated = output.truncated || output.text.length > longestOutput;
    const text = output.text.slice(-longestOutput);
    const name = textOf(task.toolSummary) || textOf(task.description) || "Shell task";
    this.#tell(task, { name, status, output: text, outputTruncated: truncated });
    return { text, status, truncated };
  }

  /** With the engine's process they have ended, too. */
  close(): void {
    for (const task of this.#tasks.values()) {
      if (task.status === "inProgress") this.#tell(task, { status: "interrupted" });
    }
  }

  #show(snapshot: Fields, step: Fields): void {
    const { taskId } = snapshot;
    if (typeof taskId !== "string" || taskId === "" || taskId.length > longestId) return;
    const known = this.#tasks.get(taskId);
    const task: KnownTask = { status: "inProgress", ...known, ...snapshot, taskId };
    this.#tasks.set(taskId, task);
    const names = [task.toolSummary, task.description, task.toolName, "Background task"];
    const output = shellOutput(step);
    const isLonger = output.text.length > longestOutput;
    this.#tell(task, {
      name: names.map(textOf).find(Boolean),
      status: step.status === undefined ? task.status : stepStatus(step),
      isDaemon: task.isDaemon === true,
      ...(output.text && {
        output: output.text.slice(-longestOutput),
        outputTruncated: output.truncated || isLonger,
      }),
    });
  }

  #tell(task: KnownTask, fields: Fields & { status: string }): void {
    const { input, session, tell } = this.#work;
    const { taskId, toolName } = task;
    task.status = fields.status;
    const id = `${input.turnId}-background-${taskId}`;
    const item = { id, type: "backgroundTask", taskId, conversationId: session.id };
    tell({ type: "item", item: { ...item, tool: textOf(toolName), ...fields } });
  }

  /** Nothing when there is no step any more. */
  async #readStep(index: number, taskId: string): Promise<Fields | undefined> {
    const { session } = this.#work;
    const control = await session.control.open();
    const { steps } = await control.invoke("GetCascadeTrajectorySteps", {
      cascadeId: session.id,
      stepOffset: index,
      trajectoryVerbosity: "CLIENT_TRAJECTORY_VERBOSITY_PROD_UI",
    });
    const [step] = recordsIn(steps);
    if (step && within(step, "taskDetails").id !== taskId) throw new Error(texts.changed);
    return step;
  }

  async #stop(index: number, taskId: string): Promise<Fields | undefined> {
    const { session } = this.#work;
    const control = await session.control.open();
    await control.invoke("CancelCascadeSteps", { cascadeId: session.id, stepIndices: [index] });
    const deadline = this.#clock.now() + stopMs;
    for (;;) {
      const step = await this.#readStep(index, taskId);
      const isRunning = /_(?:RUNNING|PENDING)$/.test(textOf(step?.status));
      if (!isRunning || this.#clock.now() >= deadline || !this.#work.isActive) return step;
      await new Promise<void>((resolve) => void this.#clock.after(pauseMs, resolve));
    }
  }

  /** The end of what the command has printed; nothing without a log. The engine names the file, so it is looked at first. */
  async #readLog(
    address: string,
    index: number,
  ): Promise<Omit<AgentTaskReport, "status"> | undefined> {
    const { home, id } = this.#work.session;
    const path = address.startsWith("file:") ? fileURLToPath(address) : address;
    const status = path && lstatSync(path, { throwIfNoEntry: false });
    if (!status) return undefined;
    const folder = join(realpathSync(home), engineFolders.results, id, ".system_generated/tasks");
    const real = realpathSync(path);
    const isPlain = status.isFile() && status.nlink === 1;
    if (!isPlain || !isInside(folder, real) || basename(path) !== `task-${index}.log`) {
      throw new Error(texts.strayLog);
    }
    const file = await open(real, withoutFollowing);
    try {
      const { size, ino } = await file.stat();
      // The command itself could have put something else there meanwhile.
      if (ino !== status.ino) throw new Error(texts.strayLog);
      const length = Math.min(size, longestOutput);
      const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length);
      return { text: buffer.toString("utf8", 0, bytesRead), truncated: size > longestOutput };
    } finally {
      await file.close();
    }
  }
}

/** What a command has printed, as its step tells. */
function shellOutput(step: Fields): Omit<AgentTaskReport, "status"> {
  const { result } = within(step, "generic");
  const rendered = isRecord(result) ? within(result, "stepRenderInfo") : {};
  const terminals = recordsIn(rendered.contentBlocks).map((block) => within(block, "terminal"));
  const terminal = terminals.find(({ output }) => textOf(output) !== "") ?? {};
  const run = within(step, "runCommand");
  const { full, truncated } = within(run, "combinedOutput");
  if (typeof full === "string" && full) return { text: full, truncated: false };
  if (typeof truncated === "string" && truncated) return { text: truncated, truncated: true };
  const isCut = Number(terminal.numLinesAbove) > 0;
  const text = textOf(run.stdout) || textOf(terminal.output);
  return { text, truncated: text !== "" && isCut };
}
