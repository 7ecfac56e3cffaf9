import { inBackground } from "../in-background.ts";
import type { OpenWindows } from "../open-windows.ts";
import type { ProgramLife } from "../program-life.ts";

export interface BackgroundRestorationOptions {
  windows: Pick<OpenWindows, "all">;
  life: ProgramLife;
  /** Gives outside apps their own settings back. */
  restoreAll: () => Promise<void>;
  restoreFailed: () => Promise<void>;
}

/**
 * On macOS the program lives on without a window. Outside apps that it serves must not depend on
 * that: the returned function gives them their settings back once no window is to be seen.
 */
export function backgroundRestoration(options: BackgroundRestorationOptions): () => void {
  const { windows, life, restoreAll, restoreFailed } = options;
  let running = false;

  const restore = async () => {
    try {
      await life.serialize(restoreAll);
    } catch (error) {
      console.error(error);
      await restoreFailed();
    } finally {
      running = false;
    }
  };

  return function restoreWhenBackgrounded() {
    const isSeen = windows.all.some(({ window }) => window.isVisible());
    if (life.quitting || running || isSeen) return;
    running = true;
    inBackground(restore());
  };
}
