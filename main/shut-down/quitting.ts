import type { Application } from "@zundra/shell/desktop-shell";
import { inBackground } from "../in-background.ts";
import type { ProgramLife } from "../program-life.ts";

export interface QuittingOptions {
  application: Pick<Application, "onBeforeQuit" | "quit">;
  life: ProgramLife;
  /** Saves at once what is otherwise saved a little later. */
  flush: () => void;
  shutDown: () => Promise<void>;
  /** Tells the user that the program goes on. */
  quitFailed: () => void;
}

/**
 * Holds the first request to quit until all services have stopped, and then lets the program end.
 * Further requests meanwhile change nothing.
 */
export function holdQuits(options: QuittingOptions): void {
  const { application, life, flush, shutDown, quitFailed } = options;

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
    if (life.shutdownComplete) return;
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
}
