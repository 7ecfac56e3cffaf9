import { useActiveAssistant } from "../../kit/assistants/assistants-context.ts";
import { isPlaceholderTitle } from "../../facts/window-title.ts";
import { useWorkspaceValue } from "../../store/workspace-context.tsx";

/** Who answers here. The details of a run have no assistant of their own, but a title. */
export function useThreadName(): string {
  const assistant = useActiveAssistant();
  const title = useWorkspaceValue(({ chat }) => chat?.title);
  return assistant?.bot.name ?? (title && !isPlaceholderTitle(title) ? title : "Zundra");
}
