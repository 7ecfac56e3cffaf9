import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { writeContactCard } from "../desktop/contact-cards.ts";
import { isImageCopied } from "../desktop/copied-image.ts";
import { checkedExternalAddress } from "../desktop/external-addresses.ts";
import { isActiveWindow, type OpenWindow, windowTitle } from "../open-windows.ts";
import { t } from "../texts.ts";
import type { CanvasOperations } from "../windows/canvas-operations.ts";
import type { Handlers } from "./register.ts";

export interface WindowOperationsOptions {
  shell: Pick<DesktopShell, "clipboard" | "dialogs" | "system">;
  canvas: CanvasOperations;
  /** The folder for contact cards on their way to the system's address book. */
  cardFolder: string;
  hasActiveSession: () => boolean;
  /** A window's page is drawn and can be shown. */
  pageReady: (window: OpenWindow, file: string | undefined) => void;
}

/** What pages ask of their own window and of the desktop around it. */
export function windowOperations(
  options: WindowOperationsOptions,
): Handlers<
  | "app:ready"
  | "app:window-state"
  | "app:external"
  | "app:save-contact-card"
  | "window:clear-chat"
  | "scope:choose"
  | "clipboard:has-image"
  | "window:canvas"
  | "window:canvas-sync"
  | "window:reset-layout"
> {
  const { shell, canvas, cardFolder, hasActiveSession, pageReady } = options;
  const { clipboard, dialogs, system } = shell;
  return {
    "app:ready": ({ window, file }) => pageReady(window, file),
    "app:window-state": ({ window }) => ({ active: isActiveWindow(window.window) }),
    "app:external": (_page, address) => system.openAddress(checkedExternalAddress(address)),
    async "app:save-contact-card"(_page, name, card) {
      const problem = await system.openPath(writeContactCard(cardFolder, name, card));
      if (problem) throw new Error(problem);
    },
    "window:clear-chat"({ window }) {
      window.chatId = null;
      window.window.setTitle(windowTitle());
    },
    async "scope:choose"({ window }) {
      const title = t("dialog.chooseFolder");
      const folders = await dialogs.chooseFiles(window.window, {
        title,
        folders: true,
        mayCreateFolder: true,
      });
      return folders?.[0] ?? null;
    },
    "window:canvas": ({ window }, open, target) =>
      canvas.applyCanvasWindowLayout(window, open, target).resized,
    "window:canvas-sync": ({ window }, open, target) =>
      canvas.applyCanvasWindowLayout(window, open, target),
    "window:reset-layout": ({ window }, layout) => canvas.resetWindowLayout(window, layout),
    "clipboard:has-image": () => hasActiveSession() && isImageCopied(clipboard),
  };
}
