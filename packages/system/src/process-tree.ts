import { execFile } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { runningProcesses } from "./running-processes.ts";

/** Sends a signal to the process group that the child `pid` leads. The system's errors pass through. */
export function signalOwnedGroup(pid: number, signal: NodeJS.Signals | 0): true {
  checkOwned(pid);
  return process.kill(-pid, signal);
}

/**
 * Sends `signal` to the group until it has arrived, and tells whether the group ends in time. A group
 * that has ended must never be signalled again: its number may belong to another one by then.
 */
export async function groupEnds(
  pid: number,
  signal: NodeJS.Signals | 0,
  withinMs: number,
): Promise<boolean> {
  const start = performance.now();
  let next = signal;
  // Looking through all processes takes milliseconds, so it gets rarer the longer the end takes.
  let nextLook = 30;
  for (let pause = 5; ; pause = Math.min(2 * pause, 80)) {
    try {
      signalOwnedGroup(pid, next);
      next = 0;
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (code === "ESRCH") return true;
      // These prove nothing: macOS answers EPERM while the last process of a group ends.
      if (code !== "EPERM" && code !== "EINTR" && code !== "EAGAIN") throw error;
    }
    const passed = performance.now() - start;
    if (passed >= nextLook) {
      if (await hasOnlyDeadMembers(pid)) return true;
      nextLook = 2 * passed;
    }
    if (passed >= withinMs) return false;
    await sleep(pause);
  }
}

/**
 * Processes whose parent has gone are buried by the first process of the system. In containers that
 * may take long or never happen, and until then their group seems to live.
 */
async function hasOnlyDeadMembers(group: number): Promise<boolean> {
  if (process.platform !== "linux") return false;
  return !(await runningProcesses()).some((member) => member.group === group);
}

/** Runs `taskkill.exe` or a stand-in for it, and gives its exit status. */
export type TaskKill = (args: readonly string[], timeoutMs: number) => Promise<number | null>;

const taskKill: TaskKill = (args, timeout) =>
  new Promise((resolve) => {
    const child = execFile("taskkill.exe", args, { timeout, windowsHide: true }, () =>
      resolve(child.exitCode),
    );
  });

const noSuchProcess = 128;

/** Ends a child that we own, with all its descendants. One that is already gone counts as ended. */
export async function killWindowsProcessTree(pid: number, run = taskKill): Promise<void> {
  checkOwned(pid);
  const status = await run(["/PID", String(pid), "/T", "/F"], 10_000);
  if (status !== 0 && status !== noSuchProcess) {
    throw new Error("The owned runtime process tree could not finish stopping.");
  }
}

function checkOwned(pid: number): void {
  if (!Number.isSafeInteger(pid) || pid <= 0) throw new Error("Invalid owned process.");
}
