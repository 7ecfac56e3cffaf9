import { join } from "node:path";
import { appSupport, prepareZundraHome, zundraHomeLockDirectory } from "@zundra/gateway/home";
import type { Application } from "@zundra/shell/desktop-shell";
import { ProgramLife } from "../program-life.ts";
import type { ProgramStart } from "./prepare-start.ts";

/**
 * Starts the program, or hands the arguments over to the one that runs already. A start that fails says
 * why and ends: without a window nobody could end it, and it would keep every later start out.
 */
export async function startProgram(start: ProgramStart): Promise<void> {
  const { application } = start.shell;
  const life = new ProgramLife();
  const home = appSupport;
  try {
    if (!(await application.requestSingleInstance(zundraHomeLockDirectory, start.args))) {
      application.quit();
      return;
    }
    prepareHome(application);
    // The browser takes longest: everything else is loaded and made meanwhile.
    const browser = application.start({ profileFolder: join(home, "chromium") });
    browser.catch(() => {});
    const { runReadySequence } = await import("./ready-sequence.ts");
    // A quit that comes meanwhile waits for the end of it, and then finds all that has to be stopped.
    await life.serialize(() => runReadySequence({ ...start, life, home, browser }));
  } catch (error) {
    if (life.quitting) return;
    console.error(error);
    application.failAtStart("Zundra couldn’t start", error instanceof Error ? error.message : "");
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
