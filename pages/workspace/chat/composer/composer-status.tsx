import type { ReactNode } from "react";
import { useWorkspaceMenus } from "../../menus/use-workspace-menus.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { composerHint, type ComposerHint } from "./composer-hint.ts";
import { RuntimePreparationNotice } from "./notices/runtime-preparation.tsx";
import { useDerived } from "./use-composer-state.ts";

interface Action {
  label: string;
  onClick: () => void;
}

interface TrayProps {
  /** The user is needed before the next message can go. */
  isCall?: boolean;
  /** The last one is what works for everybody. */
  actions?: readonly Action[];
  children: ReactNode;
}

function Tray({ isCall = false, actions = [], children }: TrayProps) {
  return (
    <output className={isCall ? "composer-status is-call" : "composer-status"}>
      <span>{children}</span>
      {actions.map(({ label, onClick }, index) => (
        <button
          key={label}
          type="button"
          className={isCall && index === actions.length - 1 ? "button primary" : "button"}
          onClick={onClick}
        >
          {label}
        </button>
      ))}
    </output>
  );
}

type Hint<Kind extends ComposerHint["kind"]> = Extract<ComposerHint, { kind: Kind }>;

function NoSource({ isOutOfCredits }: Hint<"no-source">) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { settings } = useWorkspaceMenus();
  const plan = {
    label: t("feedback.action.connectGoogleAi"),
    onClick: () => settings("general", "google-billing"),
  };
  const key = {
    label: t("feedback.action.addApiKey"),
    onClick: () => settings("general", "custom-api-key"),
  };
  return (
    <Tray isCall actions={store.api?.googleAccount?.connect ? [plan, key] : [key]}>
      {t(isOutOfCredits ? "composer.creditsDepleted" : "composer.noGeminiSource")}
    </Tray>
  );
}

function PlanAway() {
  const { t } = useTranslation();
  const { settings } = useWorkspaceMenus();
  const open = {
    label: t("bridge.openSettings"),
    onClick: () => settings("general", "google-billing"),
  };
  return (
    <Tray isCall actions={[open]}>
      {t("bridge.subscriptionOfflineBanner")}
    </Tray>
  );
}

function OtherPlan({ agent, plan }: Hint<"other-plan">) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { settings } = useWorkspaceMenus();
  const actions = [
    { label: t("composer.useApiOrCredits"), onClick: () => store.agents.openGeminiAccess() },
    {
      label: t(agent === "Claude" ? "composer.signInClaude" : "composer.signInCodex"),
      onClick: () => settings("models", "agentAccounts"),
    },
  ];
  const source = plan || t("general.googleSubscription");
  return (
    <Tray isCall actions={actions}>
      {t("composer.googleOnlyZundra", { plan: source, agent })}
    </Tray>
  );
}

function AgentAccount({ kind, agent }: Hint<"unavailable" | "unconnected">) {
  const { t } = useTranslation();
  const { settings } = useWorkspaceMenus();
  const label = t("feedback.action.agentAccounts");
  return (
    <Tray isCall actions={[{ label, onClick: () => settings("models", "agentAccounts") }]}>
      {t(kind === "unavailable" ? "agent.unavailable" : "local.send.connect", { agent })}
    </Tray>
  );
}

function Backup({ agent, source }: Hint<"backup">) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const label = t("composer.manageAccessShort");
  const paying = source === "google-api" ? "general.keyTitle" : "general.zundraCreditsTitle";
  return (
    <Tray actions={[{ label, onClick: () => store.agents.openGeminiAccess() }]}>
      {t("composer.googleUsesBackup", { agent, source: t(paying) })}
    </Tray>
  );
}

/** Below the frame: what is missing, with the way to it. */
export function ComposerStatus() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const hint = useDerived(composerHint);
  if (!store.api) return <Tray>{t("common.previewOnly")}</Tray>;
  switch (hint?.kind) {
    case "prepare":
      return hint.agents.map((agent) => <RuntimePreparationNotice key={agent} agent={agent} />);
    case "no-source":
      return <NoSource {...hint} />;
    case "plan-away":
      return <PlanAway />;
    case "other-plan":
      return <OtherPlan {...hint} />;
    case "unavailable":
    case "unconnected":
      return <AgentAccount {...hint} />;
    case "backup":
      return <Backup {...hint} />;
    case "cannot-ask":
      return <Tray>{t("agent.zundraApproval")}</Tray>;
    default:
      return null;
  }
}
