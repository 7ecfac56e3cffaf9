import { readFile } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { runningProcesses } from "./running-processes.ts";

/**
 * Each launched program has a mark of its own in its environment, and hands it on to all that it
 * starts. So they are found even when they have left its process group.
 */
export const markVariable = "ZUNDRA_LAUNCH";

/** What a program has started. */
export interface Started {
  /** A variable and its value, which all of them have in their environment. */
  mark: string;
  /** The program itself, where it has ended. It led a session of its own. */
  pid?: number;
  /** When it began, as `RunningProcess` has it: whatever is older is spared the look into its environment. */
  startedAt?: number | undefined;
}

/**
 * Sends `signal` to every process that has the mark or is still in the program's session, once, and tells
 * whether all of them end in time. Sandboxes begin with an empty environment, and so without the mark.
 * Only Linux shows this of other processes; elsewhere there are none to find.
 */
export async function strayProcessesEnd(
  started: Started,
  signal: NodeJS.Signals,
  withinMs: number,
): Promise<boolean> {
  const start = performance.now();
  const told = new Set<number>();
  for (let pause = 10; ; pause = Math.min(2 * pause, 160)) {
    const found = await strayProcesses(started);
    if (found.length === 0) return true;
    for (const pid of found.filter((id) => !told.has(id))) {
      told.add(pid);
      trySignal(pid, signal);
    }
    if (performance.now() - start >= withinMs) return false;
    await sleep(pause);
  }
}

function trySignal(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal);
  } catch {
    // It has ended meanwhile, or the next look finds it again.
  }
}

async function strayProcesses({ pid, mark, startedAt = 0 }: Started): Promise<number[]> {
  if (process.platform !== "linux") return [];
  const all = await runningProcesses();
  // Somebody else's program may have got its number since, and leads another session.
  const isGone = pid !== undefined && !all.some((one) => one.pid === pid);
  const isStray = await Promise.all(
    all.map(async (one) => {
      if (isGone && one.session === pid) return true;
      return one.startedAt >= startedAt && hasInEnvironment(one.pid, mark);
    }),
  );
  return all.filter((_one, index) => isStray[index]).map((one) => one.pid);
}

/** Dead processes have no environment any more, so they don't count. */
async function hasInEnvironment(pid: number, variable: string): Promise<boolean> {
  try {
    return (await readFile(`/proc/${pid}/environ`)).includes(variable);
  } catch {
    // It has ended, or belongs to somebody else.
    return false;
  }
}
