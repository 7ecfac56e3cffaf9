import { join } from "node:path";
import { type RunningProgram, runningPrograms } from "@zundra/system/running-programs";
import { isWithin } from "../../../files/inside.ts";
import { isNpmAtWork, nodeProgram, someLine } from "../../provisioning/npm-at-work.ts";
import type { Installation } from "./installation.ts";
import { targetOf } from "./targets.ts";

const inUse = "Finish the active tasks using this agent before updating it.";
const unknown = "Running tasks could not be checked. Try again before updating this installation.";

/**
 * Why an installation can't be replaced now: something on this computer runs from it, other than the processes
 * `except` and what they have started. Null when it can.
 */
export async function useOf(
  installation: Installation,
  except: readonly number[] = [],
): Promise<string | null> {
  const { path, origin } = installation;
  if (path === null) return null;
  const root = "packageRoot" in origin ? origin.packageRoot : path;
  try {
    const programs = without(await runningPrograms(), except).filter(
      ({ pid }) => pid !== process.pid,
    );
    if (programs.some((program) => program.path === path || isWithin(root, program.path)))
      return inUse;
    if (origin.source === "npm") {
      // Older packages are scripts, and only the command line tells which one a Node program runs.
      const scripts = [root, join(origin.prefix, "bin", targetOf(installation.id).command ?? "")];
      const isRunning = (line: string, { path: node }: RunningProgram) =>
        runsScript(line, node, scripts);
      if (await someLine(programs, nodeProgram, isRunning)) return inUse;
    }
    return (await isBeingInstalled(installation, programs)) ? inUse : null;
  } catch {
    return unknown;
  }
}

function without(programs: readonly RunningProgram[], roots: readonly number[]): RunningProgram[] {
  const parents = new Map(programs.map(({ pid, parent }) => [pid, parent]));
  const isBelow = (pid: number | undefined): boolean =>
    pid !== undefined && (roots.includes(pid) || isBelow(parents.get(pid)));
  return programs.filter(({ pid }) => !isBelow(pid));
}

/** A package manager works on it, which an earlier run of the program has begun, or the user. */
export async function isBeingInstalled(
  { origin }: Installation,
  programs?: readonly RunningProgram[],
): Promise<boolean> {
  const running = programs ?? (await runningPrograms());
  if (origin.source === "npm") return isNpmAtWork(origin.packageName, running);
  if (origin.source !== "homebrew") return false;
  const order = /\bbrew(?:\.\w+)? (?:install|link|reinstall|upgrade) /;
  const isAtWork = (line: string) => order.test(line) && line.includes(origin.brewName);
  return someLine(running, /^(?:ruby|bash)$/, isAtWork);
}

const runsScript = (line: string, node: string, scripts: readonly string[]) =>
  [node, "node", "nodejs"].some((name) =>
    scripts.some((script) => {
      const start = `${name} ${script}`;
      return line.startsWith(start) && /^(?:[\s/\\]|$)/.test(line.slice(start.length));
    }),
  );
