import { closeSync, openSync, readSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { mapInSteps } from "./steps.ts";

export interface RunningProcess {
  pid: number;
  parent: number;
  group: number;
  session: number;
  /** Ticks of the system's clock, from its own start. */
  startedAt: number;
}

/** Enough for what is looked at: the size of these files is never known, and `readFile` would reserve 64 KB for each. */
const bytes = Buffer.alloc(1024);

/** Nothing of a process that has ended, be it buried or not. Only Linux tells of others'. */
export function runningProcess(pid: number): RunningProcess | undefined {
  let length: number;
  try {
    const file = openSync(`/proc/${pid}/stat`, "r");
    try {
      length = readSync(file, bytes, 0, bytes.length, 0);
    } finally {
      closeSync(file);
    }
  } catch {
    return undefined;
  }
  const status = bytes.toString("latin1", 0, length);
  // The name before the last parenthesis may hold anything, spaces and parentheses too.
  const fields = status.slice(status.lastIndexOf(")") + 2).split(" ");
  const [state, parent, group, session] = fields;
  if (state === "Z" || state === "X") return undefined;
  return {
    pid,
    parent: Number(parent),
    group: Number(group),
    session: Number(session),
    startedAt: Number(fields[19]),
  };
}

/** There can be thousands, so others get their turn meanwhile. */
export async function runningProcesses(): Promise<RunningProcess[]> {
  const pids = (await readdir("/proc")).map(Number).filter(Number.isSafeInteger);
  const found = await mapInSteps(pids, runningProcess);
  return found.filter((one) => one !== undefined);
}
