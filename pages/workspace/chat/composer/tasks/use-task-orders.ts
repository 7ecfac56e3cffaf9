import { isZundraAgent } from "@zundra/protocol/engine-identity";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";

/** What can be asked of helpers and tasks. Nothing in chats of agents that take no such orders. */
export function useTaskOrders() {
  const { store } = useWorkspace();
  const isOurs = useWorkspaceValue(({ chat }) => isZundraAgent(chat?.agent ?? "zundra"));
  return isOurs ? store.api?.agentTasks : undefined;
}
