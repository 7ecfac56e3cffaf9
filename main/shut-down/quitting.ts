import type { Application } from "@zundra/shell/desktop-shell";
import { withLimits } from "@zundra/system/limits";
import { inBackground } from "../in-background.ts";
import type { ProgramLife } from "../program-life.ts";
import { resumeServices, type RunningService, shutdownServices } from "./shutdown-services.ts";

export interface QuittingOptions {
  application: Pick<Application, "failAtStart" | "onBeforeQuit" | "onBrowserLost" | "quit">;
  life: ProgramLife;
  /** In the order in which they end. */
  services: readonly RunningService[];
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

export interface Quits {
  /** Ends a program that can't go on, in order, and then tells the user why. */
  endFor: (reason: string) => void;
  /** Stops all services, and then lets `install` replace and end the program. Goes on, and fails, when either can't. */
  quitTo: (install: () => void) => Promise<void>;
}

/**
 * Holds the first request to quit until all services have stopped, and then lets the program end.
 * Further requests meanwhile change nothing.
 */
export function holdQuits(options: QuittingOptions): Quits {
  const { application, life, services, quitFailed } = options;
  let lastWords: string | undefined;

  /** False when one of them refuses to end. */
  const servicesEnd = async (): Promise<boolean> => {
    const ended = life
      .serialize(() => shutdownServices(services))
      .then(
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

  const quitTo = async (install: () => void) => {
    if (life.quitting) throw new Error("The program ends already.");
    life.beginQuit();
    const hasEnded = await servicesEnd();
    try {
      if (!hasEnded) throw new Error("App update cleanup failed.");
      life.shutdownComplete = true;
      install();
    } catch (error) {
      life.shutdownComplete = false;
      life.quitting = false;
      if (hasEnded) await life.serialize(() => resumeServices(services));
      throw error;
    }
  };
  return { endFor, quitTo };
}
