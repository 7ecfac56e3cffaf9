import { isGoogleBilling } from "@zundra/protocol/agents";
import { errorFeedback } from "../../../facts/errors/turn-error-feedback.ts";
import {
  chooseGeminiAccess,
  hasCredits,
  hasCustomKey,
} from "../../../facts/models/gemini-access.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { useTurnFacts } from "../turn/turn-facts.ts";

interface TurnErrorBannerProps {
  detail: unknown;
  /** Goes on from what was done, of which a retry takes everything back. */
  onContinue?: (() => void) | undefined;
  onRetry?: (() => void) | undefined;
  retryTooltip?: string | undefined;
}

/** Why something failed, and what can be done about it. */
export function TurnErrorBanner({
  detail,
  onContinue,
  onRetry,
  retryTooltip,
}: TurnErrorBannerProps) {
  const { t } = useTranslation();
  const { store, snapshot } = useWorkspace();
  const turn = useTurnFacts();
  const source = turn.billingSource ?? chooseGeminiAccess(snapshot);
  // Nothing leads to what this program can't do here.
  const canConnect = store.api?.googleAccount?.connect !== undefined;
  const canBuy = snapshot.identity.entitlements !== undefined;
  const canSettle = new Map<string | null, boolean>([
    ["google-billing", canConnect],
    ["zundra-credits", canBuy],
  ]);
  const { title, body, ...feedback } = errorFeedback(detail, t, {
    agent: turn.agent ?? snapshot.agent,
    billingSource: isGoogleBilling(source) ? source : undefined,
    googleConnected: snapshot.settings.googleSubscription?.connected === true,
    customKeyActive: hasCustomKey(snapshot),
    creditsAvailable: hasCredits(snapshot),
    hasOnlyKeys: !canConnect && !canBuy,
  });
  const actions = feedback.actions.filter(({ section }) => canSettle.get(section) !== false);
  return (
    <div className="turn-error" role="alert">
      <Icon name="alert" />
      <p className="turn-error-title">{title}</p>
      <p>{body}</p>
      {(onRetry || actions.length > 0) && (
        <div className="turn-error-actions">
          {onContinue && (
            <button type="button" className="button" onClick={onContinue}>
              {t("request.submit")}
            </button>
          )}
          {onRetry && (
            <button type="button" className="button" data-tooltip={retryTooltip} onClick={onRetry}>
              {t("common.retry")}
            </button>
          )}
          {actions.map(({ label, tab, section }) => (
            <button
              key={label}
              type="button"
              className="button"
              onClick={() =>
                store.ui.setUi({ settingsOpen: true, settingsTab: tab, settingsSection: section })
              }
            >
              {label}
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
