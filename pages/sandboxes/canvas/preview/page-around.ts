import type { PreviewNews } from "../../canvas-messages.ts";

/** The page isn't in a frame: the program has a view for it, and follows what it does. */
export const isAlone = parent === window;

export function tell(news: PreviewNews): void {
  if (!isAlone) parent.postMessage(news, "*");
}

/** Runs once the whole page has been read, or at once if it has been. */
export function whenRead(run: () => void): void {
  if (document.readyState === "loading") {
    addEventListener("DOMContentLoaded", run, { once: true });
  } else {
    run();
  }
}
