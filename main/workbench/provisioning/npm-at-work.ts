import { basename } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import {
  commandLineOf,
  type RunningProgram,
  runningPrograms,
} from "@zundra/system/running-programs";

export const nodeProgram = /^node(?:js)?$/;

/** Whether the command line of any program with such a name is of a kind. */
export async function someLine(
  programs: readonly RunningProgram[],
  name: RegExp,
  isOfKind: (line: string, program: RunningProgram) => boolean,
): Promise<boolean> {
  for (const program of programs) {
    if (!name.test(basename(program.path))) continue;
    if (isOfKind((await commandLineOf(program.pid)) ?? "", program)) return true;
  }
  return false;
}

/** Whether npm installs, updates or removes the package. It writes its order as its name. */
export const isNpmAtWork = (packageName: string, programs: readonly RunningProgram[]) =>
  someLine(programs, nodeProgram, (line) => /\bnpm\b/.test(line) && line.includes(packageName));

const lookAgainMs = 500;

/**
 * Looks for a tool, which npm takes away some seconds before the new one is there: as long as the user has it at work,
 * `find` is asked again. `onWait` hears that.
 */
export async function findThroughNpm(
  packageName: string,
  find: () => Promise<boolean>,
  onWait: () => void,
): Promise<void> {
  // Not every system tells.
  const isAtWork = () =>
    runningPrograms().then(
      (programs) => isNpmAtWork(packageName, programs),
      () => false,
    );
  if ((await find()) || !(await isAtWork())) return;
  onWait();
  for (let goesOn = true; goesOn;) {
    await delay(lookAgainMs);
    goesOn = await isAtWork();
    if (await find()) return;
  }
}
