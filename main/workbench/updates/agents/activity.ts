import { basename, join } from "node:path";
import { commandLineOf, runningPrograms } from "@zundra/system/running-programs";
import type { Installation } from "./installation.ts";
import { isInside } from "./origins.ts";
import { targetOf } from "./targets.ts";

const inUse = "Finish the active tasks using this agent before updating it.";
const unknown = "Running tasks could not be checked. Try again before updating this installation.";

/** Why an installation can't be replaced now: something on this computer runs from it. Null when it can. */
export async function useOf(installation: Installation): Promise<string | null> {
  const { path, origin } = installation;
  if (path === null) return null;
  const root = "packageRoot" in origin ? origin.packageRoot : path;
  try {
    const programs = (await runningPrograms()).filter(({ pid }) => pid !== process.pid);
    if (programs.some((program) => program.path === path || isInside(program.path, root)))
      return inUse;
    if (origin.source !== "npm") return null;
    const scripts = [root, join(origin.prefix, "bin", targetOf(installation.id).command ?? "")];
    for (const program of programs) {
      // Older packages are scripts, and only the command line tells which one a Node program runs.
      if (!/^node(?:js)?$/.test(basename(program.path))) continue;
      const line = (await commandLineOf(program.pid)) ?? "";
      if (isRunning(line, program.path, scripts) || isInstalling(line, origin.packageName))
        return inUse;
    }
    return null;
  } catch {
    return unknown;
  }
}

const isRunning = (line: string, node: string, scripts: readonly string[]) =>
  [node, "node", "nodejs"].some((name) =>
    scripts.some((script) => {
      const start = `${name} ${script}`;
      return line.startsWith(start) && /^(?:[\s/\\]|$)/.test(line.slice(start.length));
    }),
  );

/** npm that an earlier run of the program began, or the user; npm writes its order as its name. */
const isInstalling = (line: string, packageName: string) =>
  /\bnpm\b/.test(line) && line.includes(packageName);
