import { spawn, type ChildProcess } from "node:child_process";
import type { Socket } from "node:net";
import type { Readable, Writable } from "node:stream";
import { setImmediate as afterInput, setTimeout as sleep } from "node:timers/promises";
import { OrphanGuard } from "./orphan-guard.ts";
import { groupEnds, killWindowsProcessTree } from "./process-tree.ts";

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
  stopTimes?: Partial<StopTimes>;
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

/** More than a system keeps of what was written and not yet read; Linux keeps about 200 KB. */
const longestRemainder = 1024 * 1024;

const guard = new OrphanGuard();

/**
 * Starts a program that belongs to this one: it leads a process group of its own, which ends with
 * it, with `stop`, and with this program, even a killed one.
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
  const mark = guard.expectChild();
  const child = spawn(file, args, {
    cwd: options.cwd,
    env: { ...options.env, ...mark },
    detached: process.platform !== "win32",
    stdio: options.messages ? ["pipe", "pipe", "pipe", "ipc"] : "pipe",
    windowsHide: true,
  });
  if (!child.stdin) {
    child.on("error", () => {});
    throw new Error("Too many files are open to start another program.");
  }
  return new OwnedProcess(child, { ...defaultStopTimes, ...options.stopTimes });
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
   * Everything has ended: the program, what it left running, and their output. Fails with a
   * `ProcessStopError` when something could not be ended.
   */
  readonly ended: Promise<ProcessEnd>;
  readonly #times: StopTimes;
  readonly #closed: Promise<void>;
  #running: boolean;
  #hasClosed = false;
  #groupGone = false;
  /** How much output can still come from processes that have ended, counted from their start. */
  #longestOutput = Infinity;
  #stopping: Promise<void> | undefined;

  constructor(child: ChildProcess, times: StopTimes) {
    this.child = child;
    this.#times = times;
    this.#running = child.pid !== undefined;
    if (child.pid !== undefined) guard.add(child.pid);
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
    this.#closed = new Promise((resolve) => {
      child.once("close", () => {
        this.#hasClosed = true;
        resolve();
      });
    });
    this.ended = this.exited.then(async (end) => {
      if (end.error) return end;
      do await this.stop();
      while (!this.#hasClosed);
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
   * `ProcessStopError` when something is left, and may then be called again.
   */
  stop(): Promise<void> {
    this.#stopping ??= this.#stop().finally(() => {
      this.#stopping = undefined;
    });
    return this.#stopping;
  }

  async #stop(): Promise<void> {
    if (this.pid === undefined) return;
    if (!this.#groupGone) await this.#endGroup(this.pid);
    await this.#releaseStreams();
  }

  async #endGroup(pid: number): Promise<void> {
    const { input, terminate, kill } = this.#times;
    const waitForEnd = process.platform === "win32" ? this.#windowsTreeEnds : groupEnds;
    if (this.#running && input > 0) this.stdin.end();
    this.#groupGone =
      (this.#running && input > 0 && (await waitForEnd(pid, 0, input))) ||
      (await waitForEnd(pid, "SIGTERM", terminate)) ||
      (await waitForEnd(pid, "SIGKILL", kill));
    if (!this.#groupGone) throw new ProcessStopError("still running");
    this.#longestOutput = this.#arrivedBytes() + longestRemainder;
    guard.remove(pid);
  }

  /** Windows has no groups: what a program left behind can no longer be found once it has ended. */
  readonly #windowsTreeEnds: typeof groupEnds = async (pid, signal, withinMs) => {
    if (this.#running && signal !== 0) await killWindowsProcessTree(pid);
    return settlesWithin(this.exited, withinMs);
  };

  /**
   * A process that left the group may still hold the output open, and even write to it; nobody must
   * hang on that. Our own reader may take its time: while there is something for it, the streams stay.
   */
  async #releaseStreams(): Promise<void> {
    if (await settlesWithin(this.#closed, this.#times.streams)) return;
    while (this.#arrivedBytes() < this.#longestOutput) {
      const arrived = this.#arrivedBytes();
      await this.#askForMore();
      const unread = this.#outputs.filter((stream) => stream.readableLength > 0);
      for (const stream of unread) if (stream.readableFlowing === null) stream.resume();
      if (unread.length > 0) return;
      if (this.#arrivedBytes() === arrived) break;
    }
    // An end that came while the reader was busy shows only when somebody asks again.
    await this.#askForMore();
    if (this.#outputs.every((stream) => stream.readableEnded || stream.destroyed)) return;
    for (const stream of this.#outputs) stream.destroy();
    if (this.child.connected) this.child.disconnect();
    throw new ProcessStopError("streams held open");
  }

  /** Lets all arrive that stands in the pipes unnoticed, data or their end. */
  async #askForMore(): Promise<void> {
    for (const stream of this.#outputs) if (stream.readableLength === 0) stream.read(0);
    // The first may come before the system is asked for input, the second can't.
    await afterInput();
    await afterInput();
  }

  get #outputs(): (Readable & Pick<Socket, "bytesRead">)[] {
    return [this.stdout, this.stderr] as (Readable & Pick<Socket, "bytesRead">)[];
  }

  #arrivedBytes(): number {
    return this.#outputs.reduce((sum, { bytesRead }) => sum + bytesRead, 0);
  }
}

async function settlesWithin(promise: Promise<unknown>, milliseconds: number): Promise<boolean> {
  const timer = new AbortController();
  const late = sleep(milliseconds, false, { signal: timer.signal }).catch(() => false);
  try {
    return await Promise.race([promise.then(() => true), late]);
  } finally {
    timer.abort();
  }
}
