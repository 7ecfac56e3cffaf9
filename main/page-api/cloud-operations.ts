import { accountChanged } from "@zundra/protocol/page-api/arguments";
import { isRecord, textStart } from "@zundra/protocol/values";
import type { AccountToken } from "../cloud/account-token.ts";
import { type AccountWindowsOptions, openAccountWindow } from "../cloud/account-windows.ts";
import { isAssistantChat, windowTitle } from "../open-windows.ts";
import type { Handlers } from "./handlers.ts";

export interface CloudOperationsOptions extends AccountWindowsOptions {
  /** The user id of the account that is signed in. */
  account: () => string | undefined;
  uploadIdentity: (uid: string) => AccountToken;
  /** The service has deleted a chat of the account's. */
  chatDeleted: (uid: string, chatId: string) => void;
}

type CloudChannel =
  "zundra:workspace-request" | "zundra:workspace-window" | "zundra:workspace-selection";

/** A model works on the answer, or a program on files. */
const slowRoute = /\/(?:actions|side-question|project-tool|contact\/generate)$/;
const chatPath = /^\/v1\/sessions\/([\w-]+)$/;
const slowMs = 600_000;
const longestTitle = 160;

/** What pages ask of the workspace service, and how they show an account's chats there. */
export function cloudOperations(options: CloudOperationsOptions): Handlers<CloudChannel> {
  const { account, uploadIdentity, forward, chatDeleted } = options;
  return {
    async "zundra:workspace-request"(_page, uid, path, method, body, idempotencyKey) {
      const token = await uploadIdentity(uid)();
      const timeoutMs = slowRoute.test(path) ? { timeoutMs: slowMs } : {};
      const answer = await forward(token, path, method, body, idempotencyKey, timeoutMs);
      if (account() !== uid) throw new Error(accountChanged);
      const [, chatId] = (method === "DELETE" && chatPath.exec(path)) || [];
      const isDone = answer.status < 300 && isRecord(answer.data) && answer.data.deleted === true;
      if (chatId !== undefined && isDone) chatDeleted(uid, chatId);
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
