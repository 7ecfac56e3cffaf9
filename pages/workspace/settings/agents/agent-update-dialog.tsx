import type { AgentUpdatePlan } from "@zundra/protocol/records/updates";
import { Icon } from "../../kit/icons/icon.tsx";
import { PromptDialog } from "../../kit/prompt-dialog.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { sourceText } from "./update-texts.ts";
import "./agent-update-dialog.css";

const steps = ["stepActivity", "stepPause", "stepInstall", "stepCheck"] as const;

/** Shows what an update will do, and begins just that. */
export function AgentUpdateDialog({ plan, close }: { plan: AgentUpdatePlan; close: () => void }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { name, planId, version } = plan;
  const kind = plan.action === "update" ? "update" : "official";
  const isUpdate = kind === "update";
  const isMissing = !isUpdate && !version;
  return (
    <PromptDialog
      close={close}
      options={{
        title: t(isMissing ? "local.plugin.install" : `agentManagement.${kind}Title`, { name }),
        message: isMissing ? undefined : t(`agentManagement.${kind}Body`),
        confirm: t(isUpdate ? "agentManagement.confirmUpdate" : "agentManagement.confirmOfficial", {
          name,
        }),
        submit: () => store.api?.agentUpdates?.execute?.(planId),
        isSmall: true,
        content: isUpdate && (
          <>
            <Versions plan={plan} />
            <section className="update-steps">
              <h3>{t("agentManagement.updateSteps")}</h3>
              <ol>
                {steps.map((step) => (
                  <li key={step}>{t(`agentManagement.${step}`)}</li>
                ))}
              </ol>
            </section>
            <Consequences plan={plan} />
          </>
        ),
      }}
    />
  );
}

/** What the program can do with the new version, and what its chats will need in its place. */
function Consequences({ plan }: { plan: AgentUpdatePlan }) {
  const { t } = useTranslation();
  const { name, latest, isSupported, downloadBytes } = plan;
  const version = { name, version: latest ?? "" };
  const size = Math.ceil((downloadBytes ?? 0) / 1024 / 1024);
  if (isSupported === undefined) {
    return <p className="settings-note">{t("agentManagement.compatibility")}</p>;
  }
  if (isSupported) {
    return <p className="settings-note">{t("integrations.releaseVerified", version)}</p>;
  }
  return (
    <p className="settings-note">
      {t("integrations.releaseUnverified", version)}
      {size > 0 && ` ${t("runtime.required", { components: name, size })}`}
    </p>
  );
}

function Versions({ plan }: { plan: AgentUpdatePlan }) {
  const { t } = useTranslation();
  const { version, latest, installSource } = plan;
  return (
    <dl className="update-versions">
      <div>
        <dt>{t("agentManagement.installedVersion")}</dt>
        <dd>{version ?? t("agentManagement.versionUnknown")}</dd>
      </div>
      {latest && (
        <>
          <Icon name="arrowRight" />
          <div>
            <dt>{t("agentManagement.newVersionLabel")}</dt>
            <dd>{latest}</dd>
          </div>
        </>
      )}
      <div>
        <dt>{t("agentManagement.channel")}</dt>
        <dd>{sourceText(installSource, t)}</dd>
      </div>
    </dl>
  );
}
