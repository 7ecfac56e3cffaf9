import { readdir, readFile } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";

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

async function strayProcesses({ pid, mark }: Started): Promise<number[]> {
  if (process.platform !== "linux") return [];
  const names = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
  // Somebody else's program may have got its number since, and leads another session.
  const leader = pid && (await sessionOf(String(pid))) === undefined ? pid : undefined;
  const isStray = await Promise.all(
    names.map(async (name) => {
      const isInSession = leader !== undefined && (await sessionOf(name)) === leader;
      return isInSession || hasInEnvironment(name, mark);
    }),
  );
  return names.filter((_name, index) => isStray[index]).map(Number);
}

/** Nothing of a process that has ended. */
async function sessionOf(name: string): Promise<number | undefined> {
  const status = await readFile(`/proc/${name}/stat`, "latin1").catch(() => "");
  // The name before the last parenthesis may hold anything, spaces and parentheses too.
  const [state, , , session] = status.slice(status.lastIndexOf(")") + 2).split(" ");
  return state === "Z" || state === "X" || !session ? undefined : Number(session);
}

/** Dead processes have no environment any more, so they don't count. */
async function hasInEnvironment(name: string, variable: string): Promise<boolean> {
  try {
    return (await readFile(`/proc/${name}/environ`)).includes(variable);
  } catch {
    // It has ended, or belongs to somebody else.
    return false;
  }
}
