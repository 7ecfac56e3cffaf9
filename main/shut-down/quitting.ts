import type { Application } from "@zundra/shell/desktop-shell";
import { TimeoutError, withLimits } from "@zundra/system/limits";
import { inBackground } from "../in-background.ts";
import type { ProgramLife } from "../program-life.ts";

export interface QuittingOptions {
  application: Pick<Application, "failAtStart" | "onBeforeQuit" | "onBrowserLost" | "quit">;
  life: ProgramLife;
  shutDown: () => Promise<void>;
  /** Tells the user that the program goes on. */
  quitFailed: () => void;
}

/** How long services may take where no window shows that the program still runs. */
const unseenLimitMs = 5000;

const browserLost =
  "The browser that shows its windows kept failing. Your work is saved: start Zundra again.";

/**
 * Holds the first request to quit until all services have stopped, and then lets the program end.
 * Further requests meanwhile change nothing. The returned function ends a program that can't go on,
 * in the same order, and then tells the user why.
 */
export function holdQuits(options: QuittingOptions): (reason: string) => void {
  const { application, life, shutDown, quitFailed } = options;
  let lastWords: string | undefined;

  const finish = async () => {
    const isSeen = life.desktopReady && lastWords === undefined;
    try {
      const limits = isSeen ? {} : { timeoutMs: unseenLimitMs };
      await withLimits(limits, () => life.serialize(shutDown));
    } catch (error) {
      console.error("The program could not end in order:", error);
      const mayGoOn = lastWords === undefined && !(error instanceof TimeoutError);
      if (mayGoOn) {
        life.quitting = false;
        quitFailed();
        return;
      }
    }
    life.shutdownComplete = true;
    application.quit();
  };

  application.onBeforeQuit((event) => {
    if (life.shutdownComplete) {
      if (lastWords !== undefined) application.failAtStart("Zundra had to end", lastWords);
      return;
    }
    event.preventDefault();
    if (life.quitting) return;
    life.beginQuit();
    inBackground(finish());
  });

  const endFor = (reason: string) => {
    lastWords ??= reason;
    application.quit();
  };
  application.onBrowserLost((reason) => {
    console.error("The browser was lost:", reason);
    endFor(browserLost);
  });
  return endFor;
}
