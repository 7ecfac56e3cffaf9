import {
  bringForward,
  type OpenWindow,
  type OpenWindows,
  sendToWindowWhenReady,
} from "../open-windows.ts";
import type { AccountToken } from "./account-token.ts";
import type { ForwardWorkspaceRequest } from "./forward-request.ts";

const assistantChatId = /^bot(?:chat|run)_[0-9a-f]{32}$/;

export interface AccountWindowsOptions {
  windows: Pick<OpenWindows, "all">;
  forward: ForwardWorkspaceRequest;
  uploadIdentity: (uid: string) => AccountToken;
  createWindow: (request: { account: string; chatId?: string }) => Promise<unknown>;
}

interface WantedWindow {
  uid: string;
  chatId: string | undefined;
  /** A window that is there already will do. */
  assistant: boolean;
}

/** Opens a window on an account's cloud workspace, after the service has said that the chat is the account's. */
export async function openAccountWindow(
  { windows, forward, uploadIdentity, createWindow }: AccountWindowsOptions,
  { uid, chatId, assistant }: WantedWindow,
): Promise<true> {
  if (assistant && !assistantChatId.test(chatId ?? "")) throw new Error("Invalid assistant chat.");
  const token = uploadIdentity(uid);
  const first = await token();
  if (chatId) {
    const { status } = await forward(first, `/v1/sessions/${encodeURIComponent(chatId)}`, "GET");
    if (status !== 200) throw new Error("Workspace chat unavailable.");
    await token();
  }
  const known = assistant && chatId ? findAssistant(windows.all, uid, chatId) : undefined;
  if (known && chatId) showAssistant(known, chatId);
  else await createWindow({ account: uid, ...(chatId && { chatId }) });
  return true;
}

const findAssistant = (all: readonly OpenWindow[], uid: string, id: string) =>
  all.find(
    ({ account, chatId, assistantChat }) =>
      account === uid && (chatId === id || assistantChat === id),
  );

function showAssistant(open: OpenWindow, chatId: string): void {
  bringForward(open);
  // It shows one of the assistant's runs.
  if (open.chatId !== chatId)
    sendToWindowWhenReady(open, "app:deep-link", { kind: "chat", chatId });
}
