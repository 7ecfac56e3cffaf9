import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { isImageCopied } from "../desktop/copied-image.ts";
import { type OpenWindows, windowTitle } from "../open-windows.ts";
import type { Handlers } from "./handlers.ts";

export interface ChatWindowOperationsOptions {
  shell: Pick<DesktopShell, "clipboard" | "dialogs">;
  windows: Pick<OpenWindows, "showChat">;
  hasActiveSession: () => boolean;
  titleOf: (chatId: string) => string | undefined;
}

/** What pages ask and tell of the chat that their window shows. */
export function chatWindowOperations(
  options: ChatWindowOperationsOptions,
): Handlers<"chats:shown" | "scope:choose" | "clipboard:has-image"> {
  const { shell, windows, hasActiveSession, titleOf } = options;
  const { clipboard, dialogs } = shell;
  return {
    "chats:shown"({ window }, chatId) {
      windows.showChat(window, chatId);
      window.window.setTitle(windowTitle(chatId === null ? undefined : titleOf(chatId)));
    },
    async "scope:choose"({ window }) {
      const folders = await dialogs.chooseFiles(window.window, {
        folders: true,
        mayCreateFolder: true,
      });
      return folders?.[0] ?? null;
    },
    "clipboard:has-image": () => hasActiveSession() && isImageCopied(clipboard),
  };
}
