import { checkUpstreamReleases } from "@zundra/gateway/upstream-releases";
import type { UiUpdateStatus } from "@zundra/protocol/records/updates";
import type { OpenWindow, OpenWindows } from "../open-windows.ts";
import type { PageGuard } from "./guard.ts";
import type { HandlersOf } from "./handlers.ts";

/** Whether newer pages are there, and whether anything that goes on would suffer from them. */
export function updateOperations(
  windows: OpenWindows,
  guard: Pick<PageGuard, "pendingDesktopOperations">,
): HandlersOf<"uiUpdates" | "appUpdates" | "updates"> {
  const busyWindows = new Set<OpenWindow>();
  const uiUpdateStatus = (): UiUpdateStatus => ({
    prepared: null,
    blocked: guard.pendingDesktopOperations > 0 || busyWindows.size > 0,
    available: false,
    error: null,
  });
  const notifyUiUpdate = () => {
    const status = uiUpdateStatus();
    windows.broadcast("zundra:ui-update", status);
    return status;
  };
  windows.onClosed((window) => busyWindows.delete(window));

  return {
    "zundra:ui-status": uiUpdateStatus,
    "zundra:ui-check": notifyUiUpdate,
    "zundra:ui-activate": () => false,
    "zundra:ui-activity"({ window }, busy) {
      if (busy) busyWindows.add(window);
      else busyWindows.delete(window);
      notifyUiUpdate();
    },
    "app-updates:status": () => ({ phase: "unavailable", blocked: false }),
    "updates:check": () => checkUpstreamReleases(),
  };
}
