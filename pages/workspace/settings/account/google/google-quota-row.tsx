import type { GoogleQuota } from "@zundra/protocol/records/google-account";
import { Badge, Progress } from "../../../kit/page-pieces.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { percentLeft, quotaTone, usageResetText } from "./google-usage.ts";

/** How much of one quota is left, and when it begins anew. */
export function GoogleQuotaRow({ quota, isActive }: { quota: GoogleQuota; isActive: boolean }) {
  const { t, locale } = useTranslation();
  const { label, disabled, remainingAmount, resetAt } = quota;
  const percent = percentLeft(quota);
  const reset = usageResetText(resetAt, t, locale);
  const amountTone = isActive ? "healthy" : "standby";
  return (
    <div
      className="google-quota"
      data-tone={percent === undefined ? amountTone : quotaTone(percent, isActive)}
    >
      <span>
        <bdi>{label}</bdi> {reset && <small>{reset}</small>}
      </span>
      <span className="google-quota-figure">
        {disabled && <Badge>{t("general.notEnabled")}</Badge>}
        {percent !== undefined && (
          <>
            <span className="visually-hidden">{t("general.percentRemaining", { percent })}</span>
            <span aria-hidden="true">
              <strong>{percent}%</strong> {t("general.leftSuffix")}
            </span>
          </>
        )}
        {!disabled &&
          percent === undefined &&
          (remainingAmount === undefined ? (
            t("general.usageUnavailable")
          ) : (
            <strong>{remainingAmount.toLocaleString(locale)}</strong>
          ))}
      </span>
      {percent !== undefined && <Progress label={label} value={percent} isMeter />}
    </div>
  );
}
