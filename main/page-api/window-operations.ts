import type { SystemServices } from "@zundra/shell/desktop-shell";
import { settings } from "@zundra/protocol/settings";
import { webAddress } from "../browser/browser-address.ts";
import { writeContactCard } from "../desktop/contact-cards.ts";
import { checkedExternalAddress } from "../desktop/external-addresses.ts";
import { isActiveWindow, type OpenWindow } from "../open-windows.ts";
import type { CanvasOperations } from "../windows/canvas-operations.ts";
import type { HandlersOf } from "./handlers.ts";

export interface WindowOperationsOptions {
  system: Pick<SystemServices, "openAddress" | "openPath">;
  canvas: CanvasOperations;
  /** The folder for contact cards on their way to the system's address book. */
  cardFolder: string;
  /** Serves the calendars of assistants, if there is a cloud. */
  calendarHost: string | undefined;
  /** The user goes to a page of the web. */
  webPageOpened: () => void;
  /** A window's page is drawn and can be shown. */
  pageReady: (window: OpenWindow, file: string | undefined) => void;
}

/** What pages ask of their own window and of the desktop around it. */
export function windowOperations(options: WindowOperationsOptions): HandlersOf<"app"> {
  const { system, canvas, cardFolder, calendarHost = "", webPageOpened, pageReady } = options;
  return {
    "app:ready": ({ window, file }) => pageReady(window, file),
    "app:window-state": ({ window }) => ({ active: isActiveWindow(window.window) }),
    async "app:external"(_page, text) {
      const address = checkedExternalAddress(text, { ...settings.web, calendarHost });
      if (webAddress(address)) webPageOpened();
      await system.openAddress(address);
    },
    async "app:save-contact-card"(_page, name, card) {
      const problem = await system.openPath(writeContactCard(cardFolder, name, card));
      if (problem) throw new Error(problem);
    },
    "window:canvas": ({ window }, open, target) =>
      canvas.applyCanvasWindowLayout(window, open, target).resized,
    "window:canvas-sync": ({ window }, open, target) =>
      canvas.applyCanvasWindowLayout(window, open, target),
    "window:reset-layout": ({ window }, layout) => canvas.resetWindowLayout(window, layout),
  };
}
