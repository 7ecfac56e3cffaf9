import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { checkedExternalAddress } from "../desktop/external-addresses.ts";
import { isActiveWindow, type OpenWindow, windowTitle } from "../open-windows.ts";
import { t } from "../texts.ts";
import type { CanvasOperations } from "../windows/canvas-operations.ts";
import type { Handlers } from "./register.ts";

const imageInHtml = /<img\b[^>]+src=/i;

export interface WindowOperationsOptions {
  shell: Pick<DesktopShell, "clipboard" | "dialogs" | "system">;
  canvas: CanvasOperations;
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
  | "window:clear-chat"
  | "scope:choose"
  | "clipboard:has-image"
  | "window:canvas"
  | "window:canvas-sync"
  | "window:reset-layout"
> {
  const { shell, canvas, hasActiveSession, pageReady } = options;
  const { clipboard, dialogs, system } = shell;
  return {
    "app:ready": ({ window, file }) => pageReady(window, file),
    "app:window-state": ({ window }) => ({ active: isActiveWindow(window.window) }),
    "app:external": (_page, address) => system.openAddress(checkedExternalAddress(address)),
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
    async "clipboard:has-image"() {
      if (!hasActiveSession()) return false;
      const image = await clipboard.readImage();
      return Boolean(image?.length) || imageInHtml.test(await clipboard.readHtml());
    },
  };
}
