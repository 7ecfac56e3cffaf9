import type { Application } from "@zundra/shell/desktop-shell";
import { inBackground } from "../in-background.ts";
import type { ProgramLife } from "../program-life.ts";

export interface QuittingOptions {
  application: Pick<Application, "failAtStart" | "onBeforeQuit" | "onBrowserLost" | "quit">;
  life: ProgramLife;
  /** Saves at once what is otherwise saved a little later. */
  flush: () => void;
  shutDown: () => Promise<void>;
  /** Tells the user that the program goes on. */
  quitFailed: () => void;
}

const browserLost =
  "The browser that shows its windows kept failing. Your work is saved: start Zundra again.";

/**
 * Holds the first request to quit until all services have stopped, and then lets the program end.
 * Further requests meanwhile change nothing. A program that lost the browser for its windows ends in
 * the same order, and then says so.
 */
export function holdQuits(options: QuittingOptions): void {
  const { application, life, flush, shutDown, quitFailed } = options;
  let hasLostBrowser = false;

  const finish = async () => {
    try {
      await life.serialize(shutDown);
      life.shutdownComplete = true;
    } catch (error) {
      console.error("The program could not end:", error);
      life.quitting = false;
      quitFailed();
      return;
    }
    application.quit();
  };

  application.onBeforeQuit((event) => {
    if (life.shutdownComplete) {
      if (hasLostBrowser) application.failAtStart("Zundra had to end", browserLost);
      return;
    }
    event.preventDefault();
    if (life.quitting) return;
    life.quitting = true;
    try {
      flush();
    } catch (error) {
      console.error("The last state was not saved:", error);
    }
    inBackground(finish());
  });
  application.onBrowserLost((reason) => {
    console.error("The browser was lost:", reason);
    hasLostBrowser = true;
    application.quit();
  });
}
