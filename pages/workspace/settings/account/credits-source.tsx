import { Icon } from "../../kit/icons/icon.tsx";
import { Badge } from "../../kit/page-pieces.tsx";
import { SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspaceValue } from "../../store/workspace-context.tsx";

interface CreditsSourceProps {
  isActive: boolean;
  /** Something else can pay. */
  hasOther: boolean;
}

export function CreditsSource({ isActive, hasOther }: CreditsSourceProps) {
  const { t } = useTranslation();
  const balance = useWorkspaceValue(({ identity }) => identity.entitlements?.credits?.balance);
  const isDepleted = balance !== undefined && balance <= 0;
  const description = isDepleted
    ? "general.creditsDepletedDesc"
    : "billing.creditSourceDescription";
  return (
    <SettingsRow
      id="zundra-credits-source"
      icon={<Icon name="credits" />}
      title={
        <>
          {t("general.zundraCreditsTitle")}
          {isActive && <Badge tone="success">{t("general.active")}</Badge>}
          {isDepleted && !hasOther && <Badge tone="warning">{t("feedback.credits.title")}</Badge>}
        </>
      }
      description={t(balance === undefined ? "general.creditsUnavailable" : description)}
    />
  );
}
