import { SettingsGroup } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { AccountConnectionStrip } from "./account-connection-strip.tsx";
import { AgentUpdatesSection } from "./agent-updates-section.tsx";
import { CustomizationSettings } from "./customizations.tsx";
import { IntegrationsSettings } from "./integrations-settings.tsx";
import { PermissionRulesSettings } from "./permission-rules.tsx";
import { ZundraRow } from "./zundra-row.tsx";

export function AgentsSettings() {
  const { t } = useTranslation();
  return (
    <>
      <SettingsGroup
        id="agentAccounts"
        title={t("models.agentsTitle")}
        note={t("models.agentsNote")}
      >
        <div className="card">
          <ZundraRow />
          <AccountConnectionStrip
            agent="codex"
            label="Codex"
            connectedDesc={t("models.codexInferenceFound")}
            idleDesc={t("accountConnect.codexDescription")}
          />
          <AccountConnectionStrip
            agent="claude"
            label={t("agent.claudeName")}
            connectedDesc={t("models.claudeAccountFound")}
            idleDesc={t("accountConnect.claudeDescription")}
          />
        </div>
      </SettingsGroup>
      <IntegrationsSettings />
      <AgentUpdatesSection />
      <CustomizationSettings />
      <PermissionRulesSettings />
    </>
  );
}
