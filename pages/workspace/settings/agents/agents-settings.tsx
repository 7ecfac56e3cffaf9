import { agentEntry } from "../../gemini-access.ts";
import { AgentIcon } from "../../kit/icons/agent-icon.tsx";
import { Badge } from "../../kit/page-pieces.tsx";
import { SettingsGroup } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { AccountConnectionStrip } from "./account-connection-strip.tsx";
import { AgentRow } from "./agent-row.tsx";
import { PreparationControl, preparationView } from "./preparation.tsx";

export function AgentsSettings() {
  const { t } = useTranslation();
  return (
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
  );
}

/** Our own agent needs no account, but its program must be there. */
function ZundraRow() {
  const { snapshot } = useWorkspace();
  const { t } = useTranslation();
  const entry = agentEntry(snapshot.settings, "zundra");
  if (!entry) return null;
  const progress = preparationView(snapshot, "zundra", t);
  return (
    <AgentRow
      icon={<AgentIcon agent="zundra" />}
      label="Zundra"
      description={entry.detail || t("local.agents.zundra")}
      progress={progress}
      control={
        entry.ready ? (
          <Badge tone="success">{t("accountConnect.cloudReady")}</Badge>
        ) : (
          <PreparationControl agent="zundra" isRunning={progress.isRunning} />
        )
      }
    />
  );
}
