import type { WorkspaceApi } from "./workspace-api.ts";

/**
 * Whether a chat has a message, as a turn or in its queue; a turn is known by its own id, too. Nothing when nobody
 * can tell.
 */
export async function hasArrived(
  api: WorkspaceApi | undefined,
  chatId = "",
  messageId = "",
): Promise<boolean | undefined> {
  try {
    const status = await api?.chats?.submissionStatus?.(chatId, messageId);
    return status && status !== "absent";
  } catch {
    return undefined;
  }
}
