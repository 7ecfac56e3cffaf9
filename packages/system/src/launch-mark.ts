import { readdir, readFile } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";

/**
 * Each launched program has a mark of its own in its environment, and hands it on to all that it
 * starts. So they are found even when they have left its process group.
 */
export const markVariable = "ZUNDRA_LAUNCH";

/**
 * Sends `signal` to every process with that mark, once, and tells whether all of them end in time.
 * Only Linux shows the environment of other processes; elsewhere there are none to find.
 */
export async function strayProcessesEnd(
  mark: string,
  signal: NodeJS.Signals,
  withinMs: number,
): Promise<boolean> {
  const start = performance.now();
  const told = new Set<number>();
  for (let pause = 10; ; pause = Math.min(2 * pause, 160)) {
    const found = await markedProcesses(mark);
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

/** Dead processes have no environment any more, so they don't count. */
async function markedProcesses(mark: string): Promise<number[]> {
  if (process.platform !== "linux") return [];
  const variable = `${markVariable}=${mark}`;
  const names = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
  const marked = await Promise.all(names.map((name) => hasInEnvironment(name, variable)));
  return names.filter((_name, index) => marked[index]).map(Number);
}

async function hasInEnvironment(pid: string, variable: string): Promise<boolean> {
  try {
    return (await readFile(`/proc/${pid}/environ`)).includes(variable);
  } catch {
    // It has ended, or belongs to somebody else.
    return false;
  }
}
