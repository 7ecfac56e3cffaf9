import { join } from "node:path";
import { DesktopDailyVignetteCache } from "../daily-vignette.ts";
import type { OpenWindows } from "../open-windows.ts";
import type { HandlersOf } from "../page-api/handlers.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";

export interface DailyVignetteStart {
  home: string;
  windows: OpenWindows;
  preferences: Pick<PreferenceStore, "current">;
  /** Where the cloud service may answer. */
  origins: () => readonly string[];
}

/** Makes what fetches the picture above new chats, while the user wants to see it. */
export function openDailyVignette({ home, windows, preferences, origins }: DailyVignetteStart) {
  const cache = new DesktopDailyVignetteCache(join(home, "daily-vignettes"));
  const operations: HandlersOf<"dailyVignette"> = {
    async "daily-vignette:get"(_page, date) {
      if (!preferences.current.dailyVignette) return null;
      const vignette = await cache.getResolved(date, origins(), (updated) =>
        windows.broadcast("workbench:event", { type: "daily-vignette-updated", vignette: updated }),
      );
      return vignette ?? null;
    },
  };
  return { operations: [operations] };
}
