import type { AgentAppPlan, AgentAppResult } from "@zundra/protocol/records/updates";
import { useCallback, useEffect, useState } from "react";
import { assistantErrorText } from "../../facts/errors/assistant-error-text.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { PromptDialog } from "../../kit/prompt-dialog.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { knownRunningApps, readRunningApps } from "./running-apps.ts";

const hasOpened = ["opened", "restarted", "already-open"];

/** Opens and restarts connected desktop apps, one at a time. Nothing where this system can't. */
export function useAppActions() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const api = store.api?.agentApps;
  const { surfaces } = snapshot;
  const [running, setRunning] = useState(() => knownRunningApps(api));
  const [isActing, setIsActing] = useState(false);
  /** Waits for the user to agree. */
  const [plan, setPlan] = useState<AgentAppPlan>();

  const refresh = useCallback(() => void readRunningApps(api).then(setRunning), [api]);
  useEffect(refresh, [refresh, surfaces]);
  useEffect(() => {
    window.addEventListener("focus", refresh);
    return () => window.removeEventListener("focus", refresh);
  }, [refresh]);

  if (!api?.plan || !api.execute) return undefined;
  const { plan: propose, execute } = api;

  const tell = ({ target, status, message }: AgentAppResult) => {
    const name = target === "codex-app" ? "Codex" : "Claude";
    if (status === "restarted") store.setNotice(t("integrations.restartedNotice", { name }));
    else if (hasOpened.includes(status)) store.setNotice(t("integrations.openedNotice", { name }));
    else throw new Error(message);
  };
  const act = async (work: () => Promise<void>) => {
    if (isActing) return;
    setIsActing(true);
    try {
      await work();
    } catch (error) {
      store.setNotice(assistantErrorText(error, t), true);
    } finally {
      setIsActing(false);
      refresh();
    }
  };
  return {
    running,
    isActing,
    plan,
    closePlan: () => setPlan(undefined),
    openOrRestart: (id: string) =>
      void act(async () => {
        const agreed = await propose(id, running.has(id) ? "restart" : "open");
        if (!agreed.canExecute) throw new Error(agreed.blockers[0]?.message);
        tell(await execute(agreed.id));
      }),
    /** An app that runs reads its new settings only when it starts again. */
    async offerRestart(id: string) {
      const offered = await propose(id, "restart").catch(() => undefined);
      if (offered?.state.running) setPlan(offered);
    },
    restart: (agreed: AgentAppPlan) => act(async () => tell(await execute(agreed.id))),
  };
}

export type AppActions = NonNullable<ReturnType<typeof useAppActions>>;

export function OpenAppButton({ id, actions }: { id: string; actions: AppActions }) {
  const { t } = useTranslation();
  const isRunning = actions.running.has(id);
  return (
    <IconButton
      icon={isRunning ? "refresh" : "external"}
      label={t(isRunning ? "integrations.restartApp" : "integrations.openApp")}
      disabled={actions.isActing}
      onClick={() => actions.openOrRestart(id)}
    />
  );
}

/** Asks whether an app that was just connected may start again. */
export function RestartDialog({ plan, actions }: { plan: AgentAppPlan; actions: AppActions }) {
  const { t } = useTranslation();
  const name = plan.target === "codex-app" ? "Codex" : "Claude";
  const blocker = plan.canExecute ? undefined : plan.blockers[0]?.message;
  return (
    <PromptDialog
      close={actions.closePlan}
      options={{
        title: t("integrations.restartDialogTitle", { name }),
        message: blocker ?? t("integrations.restartDialogBody", { name }),
        confirm: t("integrations.restartApp"),
        isIncomplete: !plan.canExecute,
        submit: () => actions.restart(plan),
      }}
    />
  );
}
