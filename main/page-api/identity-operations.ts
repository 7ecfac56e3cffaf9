import type { Preferences } from "@zundra/protocol/records/preferences";
import { inBackground } from "../in-background.ts";
import type { DesktopIdentity } from "../workbench/accounts/desktop-identity.ts";
import type { HandlersOf } from "./handlers.ts";

export interface IdentityOperationsOptions {
  identity: DesktopIdentity;
  preferences: () => Readonly<Preferences>;
  appVersion: string;
  syncAccountEntitlements: () => Promise<void>;
  /** Ends what the account had going on, too. */
  signOut: DesktopIdentity["signOut"];
}

export function identityOperations(options: IdentityOperationsOptions): HandlersOf<"identity"> {
  const { identity, preferences, appVersion, syncAccountEntitlements, signOut } = options;
  return {
    async "identity:status"() {
      if (identity.hasActiveSession) {
        if (!identity.signedIn) await identity.requireSignedIn().catch(() => {});
        inBackground(syncAccountEntitlements());
      }
      const { configured, local } = identity;
      return {
        ...identity.getState(),
        configured,
        local,
        appearance: preferences().appearance,
        appVersion,
      };
    },
    "identity:sign-in"(_page, provider, scopes) {
      const wanted = (scopes ?? []).filter((scope) => scope.trim() !== "");
      const isDone = identity.signedIn && identity.hasGoogleScopes(wanted);
      if (isDone) return identity.getState();
      return identity.begin(provider ?? (wanted.length > 0 ? "google" : undefined), wanted);
    },
    "identity:cancel": () => identity.cancel(),
    "identity:sign-out": () => signOut(),
  };
}
