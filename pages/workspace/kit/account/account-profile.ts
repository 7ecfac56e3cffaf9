import type { EntitlementSummary } from "@zundra/protocol/entitlements";
import { useMemo } from "react";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspaceValue } from "../../store/workspace-context.tsx";
import type { Identity } from "../../store/snapshot.ts";

/** Who uses the page, as its views show them. */
export interface AccountProfile {
  name: string;
  email: string;
  /** The address of a photo. */
  avatar?: string | undefined;
  plan: string;
  internalUid?: string | undefined;
  fullInternalUid?: string | undefined;
  firebaseUid?: string | undefined;
  credits?: EntitlementSummary["credits"] | undefined;
  /** Nobody is signed in, and what stands here is a sample. */
  prototype: boolean;
}

const sample: AccountProfile = {
  name: "Ada Moreau",
  email: "ada.moreau@example.com",
  plan: "Pro",
  prototype: true,
};

/** Some services put the name of the account behind the user's own: "Main Account (main)". */
export function shownName(displayName: string | null | undefined): string {
  const name = (displayName ?? "").trim();
  const [, own = "", note = ""] = /^(.+?)\s*\(([^()]+)\)$/.exec(name) ?? [];
  const repeats = own.toLocaleLowerCase().includes(note.toLocaleLowerCase());
  return (note && repeats ? own.trim() : name) || "Zundra User";
}

export const shortUid = (uid: string | null | undefined): string | undefined =>
  /^usr_[0-9a-z]{14,}$/i.test(uid ?? "") ? `usr_${uid?.slice(-8).toLowerCase()}` : uid || undefined;

export function accountProfile(identity: Identity, accountLabel: string): AccountProfile {
  const { status, user, entitlements } = identity;
  if (status !== "signed-in" || !user) return sample;
  const { planName, internalUid, credits } = entitlements ?? {};
  return {
    name: shownName(user.displayName),
    email: user.email || accountLabel,
    avatar: user.photoURL ?? undefined,
    plan: planName && planName !== "Beta" ? planName : "Free",
    internalUid: shortUid(internalUid),
    fullInternalUid: internalUid,
    firebaseUid: user.uid,
    credits,
    prototype: false,
  };
}

export function useAccountProfile(): AccountProfile {
  const identity = useWorkspaceValue((snapshot) => snapshot.identity);
  const { t } = useTranslation();
  const label = t("general.accountTitle");
  return useMemo(() => accountProfile(identity, label), [identity, label]);
}
