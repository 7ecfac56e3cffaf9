import { renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { StartProblem } from "../start-problem.ts";
import { KilledBrowserError } from "./browser.ts";
import { WindowBrowser, type WindowBrowserOptions } from "./window-browser.ts";

type Start = typeof WindowBrowser.start;

/** As often may others end it while it starts, such as a system that is short of memory. */
const mostKills = 3;

const startNormally: Start = async (options, unwanted) => {
  for (let kills = 0; kills < mostKills; kills += 1) {
    try {
      return await WindowBrowser.start(options, unwanted);
    } catch (error) {
      if (!(error instanceof KilledBrowserError)) throw error;
    }
  }
  throw new StartProblem(
    "Something ends the browser whenever it starts. Make sure that there is enough memory.",
  );
};

/** What a browser has left running may write for a moment after its end. */
const remove = (path: string) => rmSync(path, { recursive: true, force: true, maxRetries: 5 });

/** A power cut or a cleaner of caches may have left half of them, and our companion is one. */
const startWithoutWorkers: Start = (options, unwanted) => {
  remove(join(options.profileFolder, "Default", "Service Worker"));
  return startNormally(options, unwanted);
};

const startWithNewProfile: Start = async (options, unwanted) => {
  const { profileFolder } = options;
  const aside = `${profileFolder}-damaged`;
  remove(aside);
  renameSync(profileFolder, aside);
  try {
    const browser = await startNormally(options, unwanted);
    console.error(`The browser’s profile was damaged. It is kept as ${aside}.`);
    return browser;
  } catch (error) {
    // It was not the profile's fault.
    remove(profileFolder);
    renameSync(aside, profileFolder);
    throw error;
  }
};

/** Starts the browser in one way after the other, each of which leaves more behind that may be damaged. */
export async function startWindowBrowser(
  options: WindowBrowserOptions,
  unwanted: AbortSignal,
): Promise<WindowBrowser> {
  let failure: unknown;
  for (const start of [startNormally, startWithoutWorkers, startWithNewProfile]) {
    try {
      return await start(options, unwanted);
    } catch (error) {
      if (unwanted.aborted || error instanceof StartProblem) throw error;
      failure = error;
    }
  }
  throw failure;
}
