import type { IdentityState } from "@zundra/protocol/records/identity";
import type { EntitlementSync } from "../billing/entitlement-sync.ts";
import { inBackground } from "../in-background.ts";
import type { OpenWindows } from "../open-windows.ts";
import type { ProgramLife } from "../program-life.ts";
import type { EndsOfWork } from "./ends-of-work.ts";

export interface AccountChangesOptions {
  identity: {
    readonly configured: boolean;
    readonly local: boolean;
    on(event: "changed", listener: (state: IdentityState) => void): unknown;
  };
  windows: OpenWindows;
  life: ProgramLife;
  sync: Pick<EntitlementSync, "syncAccountEntitlements">;
  ends: Pick<EndsOfWork, "endAllWork">;
  /** Takes from the screen what belongs to an account that is gone. */
  clearNotices: () => void;
}

/** Brings the whole program in line with whoever is signed in. */
export function followAccount(options: AccountChangesOptions): void {
  const { identity, windows, life, sync, ends, clearNotices } = options;
  let lastSyncedUid: string | undefined;

  const signedIn = (uid: string, { entitlements }: IdentityState) => {
    if (lastSyncedUid === uid && entitlements) return;
    if (lastSyncedUid !== undefined && lastSyncedUid !== uid) clearNotices();
    lastSyncedUid = uid;
    inBackground(sync.syncAccountEntitlements());
  };

  const signedOut = async () => {
    lastSyncedUid = undefined;
    clearNotices();
    try {
      await life.serialize(ends.endAllWork);
    } catch (error) {
      console.error(error);
      windows.broadcast(
        "lifecycle:error",
        "Couldn’t disconnect all agent integrations cleanly. Check Settings → Agents.",
      );
    }
  };

  identity.on("changed", (state) => {
    const uid = state.user?.uid;
    const isSettled = state.status === "signed-in" || state.status === "signed-out";
    for (const { account, window } of windows.all) {
      if (isSettled && account !== undefined && account !== uid) window.destroy();
    }
    if (state.status === "signed-in" && uid !== undefined) signedIn(uid, state);
    const { configured, local } = identity;
    windows.broadcast("identity:changed", { ...state, configured, local });
    if (state.status === "signed-out") inBackground(signedOut());
  });
}
