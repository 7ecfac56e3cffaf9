import { randomUUID } from "node:crypto";
import { linkSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { removeUnfinished } from "./replace-file.ts";

/** How long others may take, in milliseconds. */
const patience = 10_000;
/** From then on the number of a holder that seems to be alive is another process's. */
const longestWorkMs = 60_000;

/**
 * Runs `work` while no other process that asks for the same lock does. It must not wait for anything: the
 * others do. A lock whose holder has died counts no more.
 */
export async function withFileLock<Result>(path: string, work: () => Result): Promise<Result> {
  const mine = `${process.pid} ${randomUUID()}`;
  const end = performance.now() + patience;
  while (!take(path, mine)) {
    if (performance.now() > end) throw new Error(`Another program holds ${path}.`);
    await sleep(20);
  }
  try {
    removeUnfinished(path);
    return work();
  } finally {
    rmSync(path, { force: true });
  }
}

function take(path: string, mine: string): boolean {
  try {
    // Written before it counts: nobody finds it without its holder.
    const own = `${path}.${randomUUID()}.tmp`;
    writeFileSync(own, mine, { mode: 0o600 });
    try {
      linkSync(own, path);
    } finally {
      rmSync(own);
    }
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    removeDead(path);
    return false;
  }
}

function removeDead(path: string): void {
  try {
    const holder = readFileSync(path, "utf8");
    const isRecent = Math.abs(Date.now() - statSync(path).mtimeMs) < longestWorkMs;
    if (isRecent && isRunning(Number.parseInt(holder, 10))) return;
    // Somebody may have removed it already and hold a new one: that one comes back.
    const moved = `${path}.${randomUUID()}`;
    renameSync(path, moved);
    if (readFileSync(moved, "utf8") !== holder) linkSync(moved, path);
    rmSync(moved);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
  }
}

function isRunning(pid: number): boolean {
  // We hold no lock while we ask for one: an earlier process had our number.
  if (pid === process.pid) return false;
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}
