import { spawn, type ChildProcess } from "node:child_process";
import { randomUUID } from "node:crypto";
import type { Readable, Writable } from "node:stream";
import { ChildOutput } from "./child-output.ts";
import { markVariable, strayProcessesEnd } from "./launch-mark.ts";
import { settlesWithin } from "./limits.ts";
import { OrphanGuard } from "./orphan-guard.ts";
import { groupEnds, killWindowsProcessTree } from "./process-tree.ts";
import { runningProcess } from "./running-processes.ts";

/** How long each step of stopping may take before the next one follows, in milliseconds. */
export interface StopTimes {
  /** After its input was closed, which tells many programs to finish. 0 leaves the input open. */
  input: number;
  /** After the terminate signal. */
  terminate: number;
  /** After the kill signal. */
  kill: number;
  /** For its streams to close once all processes are gone. */
  streams: number;
}

export interface LaunchOptions {
  cwd?: string;
  /** The whole environment of the child: it inherits nothing. */
  env: Readonly<Record<string, string | undefined>>;
  /** Opens a message channel: `child.send` and the event "message" of `child`. */
  messages?: boolean;
  /** The arguments are parts of a line for Windows' own command interpreter, which has its own quotes. */
  isCommandLine?: boolean;
  stopTimes?: Partial<StopTimes>;
  /**
   * Runs to its end though this program is killed: half an installation would be worse. Such a program must
   * not need its outputs, which close then.
   */
  outlives?: boolean;
}

export interface ProcessEnd {
  code: number | null;
  signal: NodeJS.Signals | null;
  /** Why the program could not be started. */
  error?: Error;
}

export type StopProblem = "still running" | "streams held open";

/** Something of a child is still there. `stop` may be tried again. */
export class ProcessStopError extends Error {
  override name = "ProcessStopError";
  readonly problem: StopProblem;

  constructor(problem: StopProblem) {
    super(`A child process could not be stopped: ${problem}.`);
    this.problem = problem;
  }
}

const defaultStopTimes: StopTimes = { input: 0, terminate: 3000, kill: 1500, streams: 1500 };

const guard = new OrphanGuard();

/**
 * Starts a program that belongs to this one: it leads a process group of its own, which ends with
 * it, with `stop`, and with this program, even a killed one. On Linux the last two also end what left
 * the group. A program that ends by itself may leave such a process behind: a key agent, for example.
 *
 * Read `stdout` and `stderr`, or call their `resume`, or the child will wait for ever once they are
 * full. A program that can't be started tells it through `started` and `exited`; when the system
 * can't make a process at all, this throws.
 */
export function launch(
  file: string,
  args: readonly string[],
  options: LaunchOptions,
): OwnedProcess {
  const mark = options.outlives ? randomUUID() : guard.expectChild();
  const child = spawn(file, args, {
    cwd: options.cwd,
    env: { ...options.env, [markVariable]: mark },
    detached: process.platform !== "win32",
    stdio: options.messages ? ["pipe", "pipe", "pipe", "ipc"] : "pipe",
    windowsHide: true,
    windowsVerbatimArguments: options.isCommandLine ?? false,
  });
  if (!child.stdin) {
    child.on("error", () => {});
    throw new Error("Too many files are open to start another program.");
  }
  const times = { ...defaultStopTimes, ...options.stopTimes };
  return new OwnedProcess(child, mark, times, !options.outlives);
}

export class OwnedProcess {
  readonly child: ChildProcess;
  readonly stdin: Writable;
  readonly stdout: Readable;
  readonly stderr: Readable;
  /** Fails when the program could not be started. */
  readonly started: Promise<void>;
  /** The program itself has ended. What it wrote may still be on its way. */
  readonly exited: Promise<ProcessEnd>;
  /**
   * Everything has ended: the program, what it left running in its group, and their output. Fails with
   * a `ProcessStopError` when something could not be ended.
   */
  readonly ended: Promise<ProcessEnd>;
  readonly #mark: string;
  readonly #startedAt: number | undefined;
  readonly #times: StopTimes;
  readonly #output: ChildOutput;
  #running: boolean;
  #groupEnd: Promise<void> | undefined;
  #stopping: Promise<void> | undefined;

  constructor(child: ChildProcess, mark: string, times: StopTimes, guarded: boolean) {
    this.child = child;
    this.#mark = mark;
    this.#times = times;
    this.#output = new ChildOutput(child);
    this.#running = child.pid !== undefined;
    if (child.pid !== undefined) {
      if (guarded) guard.add(child.pid, mark);
      this.#startedAt = runningProcess(child.pid)?.startedAt;
    }
    // All three exist, since `launch` asks for pipes.
    this.stdin = child.stdin as Writable;
    this.stdout = child.stdout as Readable;
    this.stderr = child.stderr as Readable;
    // Writing to a child that has ended is no failure of its own: `exited` tells it.
    this.stdin.on("error", () => {});

    this.started = new Promise((resolve, reject) => {
      child.once("spawn", resolve).once("error", reject);
    });
    this.exited = new Promise((resolve) => {
      child.on("error", (error) => {
        if (child.pid === undefined) resolve({ code: null, signal: null, error });
      });
      child.once("exit", (code, signal) => {
        this.#running = false;
        resolve({ code, signal });
      });
    });
    this.ended = this.exited.then(async (end) => {
      if (!end.error) await this.#finish();
      return end;
    });
    for (const promise of [this.started, this.ended]) promise.catch(() => {});
  }

  get pid(): number | undefined {
    return this.child.pid;
  }

  /** Whether the program itself runs. */
  get running(): boolean {
    return this.#running;
  }

  /**
   * Ends the program and everything that it started: politely, then by force. Fails with a
   * `ProcessStopError` when something is left, and may then be called again. After a program that ended
   * by itself, it ends what that one left outside its group.
   */
  stop(): Promise<void> {
    this.#stopping ??= this.#stop().finally(() => {
      this.#stopping = undefined;
    });
    return this.#stopping;
  }

  async #stop(): Promise<void> {
    if (this.pid === undefined) return;
    const { terminate, kill, streams } = this.#times;
    await this.#endGroup(this.pid);
    const mark = `${markVariable}=${this.#mark}`;
    const started = { pid: this.pid, mark, startedAt: this.#startedAt };
    const hasEnded =
      (await strayProcessesEnd(started, "SIGTERM", terminate)) ||
      (await strayProcessesEnd(started, "SIGKILL", kill));
    if (!hasEnded) throw new ProcessStopError("still running");
    guard.remove(this.pid);
    if ((await this.#output.settle(streams)) === "held open") {
      throw new ProcessStopError("streams held open");
    }
  }

  /** Sees to what is left when the program itself has ended. */
  async #finish(): Promise<void> {
    if (this.pid === undefined) return;
    await this.#endGroup(this.pid);
    if (this.#stopping) await this.#stopping;
    else guard.remove(this.pid);
    for (;;) {
      const state = await this.#output.settle(this.#times.streams);
      if (state === "over") return;
      if (state === "held open") throw new ProcessStopError("streams held open");
    }
  }

  /** Once it has ended, a group must never be looked for again. */
  #endGroup(pid: number): Promise<void> {
    this.#groupEnd ??= this.#tryToEndGroup(pid).catch((error: unknown) => {
      this.#groupEnd = undefined;
      throw error;
    });
    return this.#groupEnd;
  }

  async #tryToEndGroup(pid: number): Promise<void> {
    const { input, terminate, kill } = this.#times;
    const waitForEnd = process.platform === "win32" ? this.#windowsTreeEnds : groupEnds;
    if (this.#running && input > 0) this.stdin.end();
    const hasEnded =
      (this.#running && input > 0 && (await waitForEnd(pid, 0, input))) ||
      (await waitForEnd(pid, "SIGTERM", terminate)) ||
      (await waitForEnd(pid, "SIGKILL", kill));
    if (!hasEnded) throw new ProcessStopError("still running");
    this.#output.writersEnded();
  }

  /** Windows has no groups: what a program left behind can no longer be found once it has ended. */
  readonly #windowsTreeEnds: typeof groupEnds = async (pid, signal, withinMs) => {
    if (this.#running && signal !== 0) await killWindowsProcessTree(pid);
    return settlesWithin(this.exited, withinMs);
  };
}
