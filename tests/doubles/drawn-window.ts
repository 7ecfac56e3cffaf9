import type { NewWindow, OpenWindow, OpenWindows } from "../../main/open-windows.ts";

/** Adds a window whose page is drawn, and listens. */
export function addDrawn(windows: OpenWindows, window: NewWindow): OpenWindow {
  const open = windows.add(window);
  open.inbox.pageReady();
  return open;
}
