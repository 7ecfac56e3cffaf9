import type { Application } from "@zundra/shell/desktop-shell";
import { withLimits } from "@zundra/system/limits";
import { inBackground } from "../in-background.ts";
import type { ProgramLife } from "../program-life.ts";

export interface QuittingOptions {
  application: Pick<Application, "failAtStart" | "onBeforeQuit" | "onBrowserLost" | "quit">;
  life: ProgramLife;
  shutDown: () => Promise<void>;
  /** Tells the user that the program goes on. */
  quitFailed: () => void;
}

/**
 * How long the services may take together. Each has limits of its own; one that hangs all the same must
 * not keep a program that may have no window any more, and that every later start would wait for.
 */
const limitMs = 60_000;
/** Before the first window there is little to end. */
const startLimitMs = 5000;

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

  /** False when one of them refuses to end. */
  const servicesEnd = async (): Promise<boolean> => {
    const ended = life.serialize(shutDown).then(
      () => true,
      (error: unknown) => {
        console.error("The program could not end in order:", error);
        return false;
      },
    );
    const timeoutMs = life.desktopReady ? limitMs : startLimitMs;
    return withLimits({ timeoutMs }, () => ended).catch((error: unknown) => {
      console.error("A service doesn't end:", error);
      return true;
    });
  };

  const finish = async () => {
    const mayEnd = (await servicesEnd()) || lastWords !== undefined;
    if (!mayEnd) {
      life.quitting = false;
      quitFailed();
      return;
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
