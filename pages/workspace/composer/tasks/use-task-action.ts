import { isZundraAgent } from "@zundra/protocol/engine-identity";
import { useState } from "react";
import { assistantErrorText } from "../../kit/assistant-error-text.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";

/** One action at a time; what goes wrong is told beside it. */
export function useTaskAction() {
  const { t } = useTranslation();
  const [isRunning, setRunning] = useState(false);
  const [error, setError] = useState("");
  const run = async (action: () => Promise<unknown>) => {
    if (isRunning) return;
    setRunning(true);
    setError("");
    try {
      await action();
    } catch (failure) {
      setError(assistantErrorText(failure, t));
    } finally {
      setRunning(false);
    }
  };
  return { isRunning, error, run };
}

/** What can be asked of helpers and tasks. Nothing in chats of agents that take no such orders. */
export function useTaskOrders() {
  const { store } = useWorkspace();
  const isOurs = useWorkspaceValue(({ chat }) => isZundraAgent(chat?.agent ?? "zundra"));
  return isOurs ? store.api?.agentTasks : undefined;
}
