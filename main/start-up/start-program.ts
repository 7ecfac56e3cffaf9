import { rmSync, statfsSync, statSync, writeFileSync } from "node:fs";
import { join, relative, sep } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import {
  appSupport,
  prepareZundraHome,
  shellDataFolder,
  zundraHomeLockDirectory,
} from "@zundra/gateway/home";
import type { Application } from "@zundra/shell/desktop-shell";
import { StartProblem } from "@zundra/shell/start-problem";
import { ProgramLife } from "../program-life.ts";
import type { ProgramStart } from "./prepare-start.ts";

const notStarted = "Zundra couldn’t start";
/** With less than this on the disk, in bytes, the browser hangs instead of failing. */
const leastSpace = 512 * 1024;

/**
 * Starts the program, or hands the arguments over to the one that runs already. A start that fails says
 * why and ends: without a window nobody could end it, and it would keep every later start out.
 */
export async function startProgram(start: ProgramStart): Promise<void> {
  const { application } = start.shell;
  const life = new ProgramLife((reason) => application.failAtStart(notStarted, reason));
  const home = appSupport;
  // Nobody knows in which state it leaves the program.
  process.on("uncaughtException", (error) => {
    console.error("Nobody caught this:", error);
    life.endFor("An error stopped its work. Start Zundra again.");
  });
  try {
    if (!(await application.requestSingleInstance(zundraHomeLockDirectory, start.args))) {
      console.log("Zundra is running already, and shows its window.");
      application.quit();
      return;
    }
    prepareHome(application);
    if (!hasSpace(home)) throw new StartProblem(noSpace(home));
    // The browser takes longest: everything else is loaded and made meanwhile.
    const browser = application.start({ profileFolder: shellDataFolder });
    browser.catch(() => {});
    // It isn't quite on its way yet, and loading keeps the program busy.
    await nextTurn();
    const { runReadySequence } = await import("./ready-sequence.ts");
    // A quit that comes meanwhile waits for the end of it, and then finds all that has to be stopped.
    const openFirstWindow = await life.serialize(() => runReadySequence({ ...start, life, home }));
    await browser;
    await openFirstWindow();
  } catch (error) {
    if (life.quitting) return;
    const problem = problemBehind(error, home);
    if (!(problem instanceof StartProblem)) console.error(problem);
    application.failAtStart(
      notStarted,
      problem instanceof Error ? problem.message : String(problem),
    );
  }
}

function prepareHome(application: Application): void {
  try {
    prepareZundraHome();
  } catch (error) {
    console.error(error);
    application.failAtStart(
      "Zundra data needs attention",
      "The existing data directories could not be migrated safely. All existing data was preserved.",
    );
  }
}

/** What fails for want of space seldom says so; the browser just doesn't start. */
function problemBehind(error: unknown, home: string): unknown {
  if (error instanceof StartProblem) return error;
  if (!canWriteTo(home)) return new StartProblem(noSpace(home));
  const file = fileInPlaceOfFolder(error, home);
  if (file === undefined) return error;
  return new StartProblem(
    `${file} is a file, and Zundra needs a folder there. Move it somewhere else, then start Zundra again.`,
  );
}

function fileInPlaceOfFolder(error: unknown, home: string): string | undefined {
  const { code, path } = error as NodeJS.ErrnoException;
  if (path === undefined || (code !== "EEXIST" && code !== "ENOTDIR")) return undefined;
  let place = home;
  for (const name of relative(home, path).split(sep)) {
    place = join(place, name);
    if (statSync(place, { throwIfNoEntry: false })?.isFile()) return place;
  }
  return undefined;
}

const noSpace = (home: string) =>
  `It can’t write to ${home}. Make sure that there is space and that you may write there.`;

/** Asks the disk first: writing takes longer. */
function hasSpace(home: string): boolean {
  const { bavail, bsize } = statfsSync(home);
  return bavail * bsize > leastSpace || canWriteTo(home);
}

function canWriteTo(folder: string): boolean {
  const path = join(folder, `.writing-${process.pid}`);
  try {
    writeFileSync(path, Buffer.alloc(leastSpace));
    return true;
  } catch {
    return false;
  } finally {
    rmSync(path, { force: true });
  }
}
