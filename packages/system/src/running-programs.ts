import { readdir, readFile, readlink } from "node:fs/promises";
import { mapInSteps } from "./steps.ts";
import { run } from "./run.ts";

export interface RunningProgram {
  pid: number;
  parent: number;
  /** Its executable. */
  path: string;
}

/** What Linux adds when the file was replaced since. */
const replaced = / \(deleted\)$/;

/** All programs that this user may see, each with its executable. Fails when the system doesn't tell. */
export async function runningPrograms(): Promise<RunningProgram[]> {
  if (process.platform !== "linux") return listedPrograms();
  const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
  const programs = await mapInSteps(pids, programOf);
  return programs.filter((program) => program !== undefined);
}

/** The whole command line of a program, or nothing when it has ended. */
export async function commandLineOf(pid: number): Promise<string | undefined> {
  if (process.platform !== "linux") return (await ask("-p", String(pid), "-o", "command=")).trim();
  const line = await readFile(`/proc/${pid}/cmdline`, "utf8").catch(() => undefined);
  return line?.replaceAll("\0", " ").trim();
}

/** `ps` shows names without a path on Linux. Nothing for what has ended, and for other users' programs. */
async function programOf(pid: string): Promise<RunningProgram | undefined> {
  try {
    const path = (await readlink(`/proc/${pid}/exe`)).replace(replaced, "");
    const status = await readFile(`/proc/${pid}/stat`, "latin1");
    // The name before the last parenthesis may hold anything.
    const [, parent] = status.slice(status.lastIndexOf(")") + 2).split(" ");
    return { pid: Number(pid), parent: Number(parent), path };
  } catch {
    return undefined;
  }
}

async function listedPrograms(): Promise<RunningProgram[]> {
  const lines = (await ask("-axo", "pid=,ppid=,comm=")).split("\n");
  return lines.flatMap((line) => {
    const [, pid, parent, path] = /^\s*(\d+)\s+(\d+)\s+(.+?)\s*$/.exec(line) ?? [];
    return path === undefined ? [] : [{ pid: Number(pid), parent: Number(parent), path }];
  });
}

async function ask(...args: string[]): Promise<string> {
  const { code, stdout } = await run("/bin/ps", args, {
    env: { PATH: "/usr/bin:/bin" },
    timeoutMs: 10_000,
    maximumBytes: 16 * 1024 * 1024,
  });
  if (code !== 0) throw new Error("The system doesn't tell which programs run.");
  return stdout.toString();
}
