import type { CanvasTheme, PreviewNews } from "../../canvas-messages.ts";

/** What a preview is told when it is made. */
export interface PreviewOptions {
  id: string;
  theme: CanvasTheme;
  fragment: string;
  inline: boolean;
}

export const tell = (news: PreviewNews): void => parent.postMessage(news, "*");

/** Runs once the whole page has been read, or at once if it has been. */
export function whenRead(run: () => void): void {
  if (document.readyState === "loading") {
    addEventListener("DOMContentLoaded", run, { once: true });
  } else {
    run();
  }
}
