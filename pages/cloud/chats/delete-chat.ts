import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import { WorkspaceHttpError } from "../session/http-errors.ts";
import { forgetChat } from "./forget-chat.ts";

const newChatTitle = "New chat";
const isAssistants = (chatId: string) => /^bot(?:chat|run)_[a-f0-9]{32}$/.test(chatId);

interface DeleteOptions {
  onlyEmptyDraft?: boolean;
  /** A message is on its way into the chat, or waits for the service. */
  hasMessage: () => Promise<boolean>;
}

/** False when the chat stays: it is an assistant's, or has something in it and only an empty one was to go. */
export async function deleteChat(
  { host }: Pick<FacadeContext, "host">,
  { uid, client }: CloudAccount,
  chatId: string,
  { onlyEmptyDraft = false, hasMessage }: DeleteOptions,
): Promise<boolean> {
  if (isAssistants(chatId)) return false;
  const cache = await client.cache;
  if (onlyEmptyDraft) {
    const known = await cache.document(chatId);
    const isEmpty = !known?.turns.length && !known?.chat.turnCount;
    if (!isEmpty || (known?.chat.title ?? newChatTitle) !== newChatTitle) return false;
    if (await hasMessage()) return false;
  }
  const path = `/v1/sessions/${encodeURIComponent(chatId)}${onlyEmptyDraft ? "?onlyEmptyDraft=1" : ""}`;
  const ask = () => client.request(path, "DELETE");
  try {
    const answer = await ask().catch((error: unknown) => {
      if (error instanceof WorkspaceHttpError) throw error;
      // The line broke: only the service knows whether the chat is still there.
      return ask();
    });
    if ((answer as { deleted?: unknown } | undefined)?.deleted === false) return false;
    await host.localBridge?.revokeContexts?.(uid, chatId).catch(() => undefined);
  } catch (error) {
    // It is gone already.
    if ((error as { status?: unknown }).status !== 404) throw error;
  }
  // The service may not know the chat because the message brings it along.
  if (onlyEmptyDraft && (await hasMessage())) return false;
  await forgetChat(client, chatId);
  return true;
}
