import { homedir } from "node:os";
import type { IdentityState } from "@zundra/protocol/records/identity";
import type { OpenWindows } from "../open-windows.ts";
import type { HandlersOf } from "../page-api/handlers.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";
import { journalHomes } from "../workbench/usage/journals/journal-homes.ts";
import { NativeUsageImporter } from "../workbench/usage/journals/native-usage-importer.ts";
import { NativeUsageSync } from "../workbench/usage/journals/native-usage-sync.ts";
import type { UsageStore } from "../workbench/usage/usage-store.ts";
import type { EndsOfWork } from "./ends-of-work.ts";

export interface UsageStart {
  usage: UsageStore;
  windows: OpenWindows;
  preferences: Pick<PreferenceStore, "current">;
  identity: {
    readonly hasActiveSession: boolean;
    on(event: "changed", listener: (state: IdentityState) => void): unknown;
  };
  ends: EndsOfWork;
}

/** Makes what tells how much was used, also by the user's own agent tools while the user wants that. */
export function openUsage({ usage, windows, preferences, identity, ends }: UsageStart) {
  const homes = journalHomes(homedir(), process.env);
  const nativeHistory = new NativeUsageSync(new NativeUsageImporter(usage, homes), {
    onUpdated: () => windows.broadcast("workbench:event", { type: "usage-updated" }),
    onProblem: () => windows.broadcast("workbench:event", { type: "usage-problem" }),
  });
  /** Brings the import in line with what the user has set. */
  const followPreferences = () =>
    nativeHistory.setEnabled(identity.hasActiveSession && preferences.current.nativeHistorySync);
  identity.on("changed", followPreferences);
  ends.add({ signOut: () => nativeHistory.suspend() });

  const operations: HandlersOf<"usage"> = {
    "usage:summary": (_page, options) => usage.summary(options),
    "usage:import": (_page, { enabled, agents }) => nativeHistory.import({ enabled, agents }),
  };
  return {
    operations: [operations],
    followPreferences,
    services: [
      {
        stop: () => nativeHistory.stop(),
        resume() {
          nativeHistory.resume();
          followPreferences();
        },
      },
    ],
  };
}
