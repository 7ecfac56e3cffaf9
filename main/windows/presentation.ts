import type { ShellWindow } from "@zundra/shell/desktop-shell";

import type { Clock } from "@zundra/system/clock";
/** How long a page may take to be drawn before its window is shown without it. */
const patienceMs = 1500;

export interface PresentationOptions {
  clock: Clock;
  isQuitting: () => boolean;
  /** Fill the screen. */
  maximized?: boolean;
}

/**
 * Shows a new window once: when the returned function is called, or when the user has waited long
 * enough. A window that was shown, hidden or closed meanwhile is left as it is.
 */
export function deferWindowPresentation(
  window: ShellWindow,
  { clock, isQuitting, maximized = false }: PresentationOptions,
): () => void {
  let isPending = true;

  const cancel = () => {
    isPending = false;
    for (const end of waiting) end();
  };
  const present = () => {
    if (!isPending) return;
    cancel();
    if (isQuitting() || window.isDestroyed() || window.isVisible()) return;
    if (maximized) window.maximize();
    window.show();
  };
  const waiting = [
    clock.after(patienceMs, present),
    window.on("show", () => {
      cancel();
      // Somebody wanted to see it earlier.
      if (maximized) window.maximize();
    }),
    window.on("closed", cancel),
    window.onClose(cancel),
  ];
  return present;
}
