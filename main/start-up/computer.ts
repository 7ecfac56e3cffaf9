import { join } from "node:path";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import type { ComputerHandover } from "@zundra/protocol/records/computer";
import type { RequestService } from "../bridge/services.ts";
import { sendToWindowWhenReady, type OpenWindows } from "../open-windows.ts";
import type { PageOperations } from "../page-api/handlers.ts";
import { computerOperations } from "../page-api/computer-operations.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";
import type { WorkbenchOptions } from "../workbench/workbench-options.ts";

export interface ComputerStart {
  shell: Pick<DesktopShell, "application" | "dialogs" | "system">;
  home: string;
  windows: OpenWindows;
  preferences: Pick<PreferenceStore, "current">;
  /** An executable that plays the desktop, for a program under test. */
  testHelper: string | undefined;
  /** Tells other devices of the account what waits for the user here, or no longer does. */
  share: (handover: ComputerHandover) => void;
}

export interface ComputerRoom {
  /** Nothing goes on until the user has done something, for which they may be away long. */
  isWaiting: () => boolean;
  /** What agents call. The rest is missing where they can't use other applications. */
  tool?: WorkbenchOptions["computer"];
  /** Answers turns that run elsewhere; `changed` hears when something begins or ends. */
  forBridge?: (changed: () => void) => RequestService;
  operations: PageOperations[];
}

/** Makes what lets agents use other applications. Where the system has no way to that, nothing is loaded. */
export async function openComputer(options: ComputerStart): Promise<ComputerRoom> {
  const { shell, home, windows, preferences, testHelper, share } = options;
  const { application, dialogs, system } = shell;
  const platform = testHelper ? "darwin" : process.platform;
  if (platform !== "darwin" && platform !== "win32") {
    return { isWaiting: () => false, operations: [computerOperations(undefined, dialogs)] };
  }
  const { makeComputerParts } = await import("../computer/computer-parts.ts");
  const parts = makeComputerParts({
    platform,
    testHelper,
    resourcesFolder: application.resourcesFolder,
    packaged: application.packaged,
    runtimeFolder: join(home, "runtime"),
    openAddress: (address) => system.openAddress(address),
    isEnabled: () => preferences.current.computerUseEnabled,
    blockedApps: () => preferences.current.computerUseBlockedApps,
    onHandover(handover) {
      windows.broadcast("computer:handover", handover);
      share(handover);
    },
  });
  const { use, tools } = parts;
  // A page that was loaded anew has forgotten them.
  windows.onChatShown((open, chatId) => {
    for (const handover of use.waitingIn(chatId)) {
      sendToWindowWhenReady(open, "computer:handover", handover);
    }
  });
  return {
    isWaiting: () => use.waitingHandoverCount > 0,
    tool: {
      tools,
      call: ({ chatId, turnId }, name, args, signal, ground) =>
        use.call({ chatId, turnId, ground }, name, args, signal),
      end: async ({ chatId, turnId }) => use.endTurn(chatId, turnId),
    },
    forBridge: parts.forBridge,
    operations: [computerOperations(parts, dialogs)],
  };
}
