import { agentList } from "@zundra/protocol/agents";
import mark from "../assets/mark.svg";
import { AgentIcon } from "../kit/icons/agent-icon.tsx";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";
import { DeviceHistoryImport } from "./device-history-import.tsx";
import { AppUpdateSection } from "../updates/app-update-section.tsx";

export function AboutPage() {
  const { snapshot } = useWorkspace();
  const { t } = useTranslation();
  const version = snapshot.settings.appVersion;
  return (
    <>
      <DeviceHistoryImport />
      <section id="general-about" className="about">
        <img src={mark} alt="" width={52} height={52} />
        <h3>{t("app.name")}</h3>
        {version && <p>{t("about.version", { version })}</p>}
        <p>{t("about.tagline")}</p>
        <ul aria-label={t("about.agents")}>
          {agentList.map(({ id, name }) => (
            <li key={id}>
              <AgentIcon agent={id} />
              {id === "claude" ? t("agent.claudeName") : name}
            </li>
          ))}
        </ul>
        <AppUpdateSection />
        <p className="settings-note">{t("about.legal")}</p>
      </section>
    </>
  );
}
