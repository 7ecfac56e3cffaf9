import { hasAgentEntitlement } from "../kit/assistants/agent-entitlement.ts";
import { Icon } from "../kit/icons/icon.tsx";
import { useWorkspaceMenus } from "../menus/use-workspace-menus.ts";
import { useTranslation } from "../store/language.tsx";
import { useWorkspaceValue } from "../store/workspace-context.tsx";
import "./entitlement-banner.css";

/** Says why assistants can't work yet, and what helps; nothing while they can. */
export function AssistantEntitlementBanner({ compact = false }: { compact?: boolean }) {
  const { t } = useTranslation();
  const { settings } = useWorkspaceMenus();
  const isEntitled = useWorkspaceValue(hasAgentEntitlement);
  if (isEntitled) return null;
  return (
    <output className={compact ? "entitlement compact" : "entitlement"}>
      <strong>
        <Icon name="lock" />
        {t("assistants.cloudRequired")}
      </strong>
      <span>{t("assistants.cloudRequiredDescription")}</span>
      <span className="entitlement-actions">
        <button
          type="button"
          className="button primary"
          onClick={() => settings("account", "zundra-credits")}
        >
          {t("assistants.addCredits")}
        </button>
        <button
          type="button"
          className="button text"
          onClick={() => settings("account", "custom-api-key")}
        >
          {t("assistants.configureKey")}
        </button>
      </span>
    </output>
  );
}
