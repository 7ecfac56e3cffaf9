import { Progress } from "../../../kit/page-pieces.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { GoogleQuotaRow } from "./google-quota-row.tsx";
import type { useGoogleUsage } from "./use-google-usage.ts";
import "./google-usage.css";

interface GoogleUsageDetailsProps {
  usage: ReturnType<typeof useGoogleUsage>;
  /** The plan pays just now. */
  isActive: boolean;
}

/** What is left of the user's AI plan. */
export function GoogleUsageDetails({ usage: shown, isActive }: GoogleUsageDetailsProps) {
  const { t } = useTranslation();
  const { usage, isLoading, error, refresh } = shown;
  return (
    <section
      id="google-usage-details"
      className="google-usage"
      aria-label={t("general.googleUsage")}
      aria-busy={isLoading}
    >
      {!usage && isLoading && (
        <div className="google-quota">
          <output>{t("general.usageLoading")}</output>
          <Progress label={t("general.usageLoading")} />
        </div>
      )}
      {usage?.quotas.map((quota, index) => (
        <GoogleQuotaRow key={`${quota.label}:${index}`} quota={quota} isActive={isActive} />
      ))}
      {usage?.quotas.length === 0 && !error && <p>{t("general.usageUnavailable")}</p>}
      {error && (
        <div className="google-usage-error">
          <span role="alert">{error}</span>
          {!usage && (
            <button type="button" className="button" onClick={() => void refresh()}>
              {t("general.refresh")}
            </button>
          )}
        </div>
      )}
    </section>
  );
}
