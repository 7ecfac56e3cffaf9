import type { Translate } from "@zundra/localization/strings";
import { isZundraAgent } from "@zundra/protocol/engine-identity";
import { chooseGeminiAccess, hasAnyGeminiAccess } from "../../facts/models/gemini-access.ts";
import type { Notice, WorkspaceSnapshot } from "../snapshot.ts";

const kinds = {
  all: { kind: "credits-exhausted-all", text: "error.creditsExhausted" },
  api: { kind: "credits-exhausted-api", text: "error.creditsExhaustedApiOnly" },
} as const;

/**
 * What is to be said when the user looks for access to Gemini: a notice, null for none, or nothing when the one that
 * is there may stay.
 */
export function geminiAccessNotice(
  snapshot: WorkspaceSnapshot,
  translate: Translate,
  fromSendAttempt: boolean,
): Notice | null | undefined {
  const { identity, agent, notice } = snapshot;
  const credits = identity.status === "signed-in" ? identity.entitlements?.credits : undefined;
  const isOutOfCredits = credits !== undefined && credits !== null && credits.balance <= 0;
  const make = ({ kind, text }: (typeof kinds)[keyof typeof kinds], section: string): Notice => ({
    message: translate(text),
    error: true,
    kind,
    action: { label: translate("feedback.action.manageAccess"), tab: "general", section },
  });
  if (chooseGeminiAccess(snapshot) === null) {
    if (!isOutOfCredits) return undefined;
    return make(isZundraAgent(agent) ? kinds.all : kinds.api, "zundra-credits");
  }
  if (hasAnyGeminiAccess(snapshot)) return undefined;
  if (fromSendAttempt && isOutOfCredits) return make(kinds.api, "custom-api-key");
  const isAboutCredits = Object.values(kinds).some(
    ({ kind, text }) => notice?.kind === kind || notice?.message === translate(text),
  );
  return isAboutCredits ? null : undefined;
}
