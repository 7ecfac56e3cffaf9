import { accountChanged } from "@zundra/protocol/page-api/arguments";
import { isRecord, textStart } from "@zundra/protocol/values";
import type { AccountToken } from "../cloud/account-token.ts";
import { type AccountWindowsOptions, openAccountWindow } from "../cloud/account-windows.ts";
import type { ServiceAnswer } from "../cloud/forward-request.ts";
import { isAssistantChat, windowTitle } from "../open-windows.ts";
import type { Handlers } from "./handlers.ts";

export interface CloudOperationsOptions extends AccountWindowsOptions {
  /** The user id of the account that is signed in. */
  account: () => string | undefined;
  uploadIdentity: (uid: string) => AccountToken;
  /** The service has deleted a chat of the account's; it may be told more than once. */
  chatDeleted: (uid: string, chatId: string) => void;
}

type CloudChannel =
  "zundra:workspace-request" | "zundra:workspace-window" | "zundra:workspace-selection";

/** A model works on the answer, or a program on files. */
const slowRoute = /\/(?:actions|side-question|project-tool|contact\/generate)$/;
const chatPath = /^\/v1\/sessions\/([\w-]+)$/;
const chatList = /^\/v1\/sessions(?:\?|$)/;
const slowMs = 600_000;
const longestTitle = 160;

/** Chats that were deleted: by this request, or on other devices before. */
function goneChats(path: string, method: string, { status, data }: ServiceAnswer): string[] {
  if (status >= 300 || !isRecord(data)) return [];
  const [, chatId] = (method === "DELETE" && chatPath.exec(path)) || [];
  if (chatId !== undefined) return data.deleted === true ? [chatId] : [];
  const isList = method === "GET" && chatList.test(path) && Array.isArray(data.removed);
  return isList ? (data.removed as unknown[]).filter((id) => typeof id === "string") : [];
}

/** What pages ask of the workspace service, and how they show an account's chats there. */
export function cloudOperations(options: CloudOperationsOptions): Handlers<CloudChannel> {
  const { account, uploadIdentity, forward, chatDeleted } = options;
  return {
    async "zundra:workspace-request"(_page, uid, path, method, body, idempotencyKey) {
      const token = await uploadIdentity(uid)();
      const timeoutMs = slowRoute.test(path) ? { timeoutMs: slowMs } : {};
      const answer = await forward(token, path, method, body, idempotencyKey, timeoutMs);
      if (account() !== uid) throw new Error(accountChanged);
      for (const chatId of goneChats(path, method, answer)) chatDeleted(uid, chatId);
      return answer;
    },
    "zundra:workspace-window": (_page, uid, chatId, assistant) =>
      openAccountWindow(options, { uid, chatId: chatId ?? undefined, assistant }),
    "zundra:workspace-selection"({ window }, uid, chatId, title) {
      const isOthers = window.account !== undefined && window.account !== uid;
      if (account() !== uid || isOthers) return;
      if (chatId !== null && !/^[\w-]{1,192}$/.test(chatId)) return;
      window.chatId = chatId;
      if (window.account && chatId && isAssistantChat(chatId)) window.assistantChat = chatId;
      if (title !== undefined) {
        window.window.setTitle(windowTitle(textStart(title ?? "", longestTitle)));
      }
    },
  };
}
