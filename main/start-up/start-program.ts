import {
  appSupport,
  prepareZundraHome,
  shellDataFolder,
  zundraHomeLockDirectory,
} from "@zundra/gateway/home";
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
    const browser = application.start({ profileFolder: shellDataFolder });
    browser.catch(() => {});
    const { runReadySequence } = await import("./ready-sequence.ts");
    // A quit that comes meanwhile waits for the end of it, and then finds all that has to be stopped.
    const openFirstWindow = await life.serialize(() => runReadySequence({ ...start, life, home }));
    await browser;
    await openFirstWindow();
  } catch (error) {
    if (life.quitting) return;
    console.error(error);
    application.failAtStart("Zundra couldn’t start", reasonOf(error, home));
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

/** Node's own words for a disk that is full, or where nobody may write, are none for users. */
function reasonOf(error: unknown, home: string): string {
  const { code = "", path = "", message } = error as NodeJS.ErrnoException;
  const isDisk = ["ENOSPC", "EDQUOT", "EROFS", "EACCES"].includes(code) || path.startsWith(home);
  if (!isDisk) return message;
  return `It can’t write to ${home}. Make sure that there is space and that you may write there.`;
}
