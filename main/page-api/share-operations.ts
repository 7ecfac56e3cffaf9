import { randomUUID } from "node:crypto";
import { homedir, userInfo } from "node:os";
import { accountChanged } from "@zundra/protocol/page-api/arguments";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { shareRecordSchema } from "@zundra/protocol/records/shares";
import { isRecord } from "@zundra/protocol/values";
import * as z from "zod/mini";
import type { AccountToken } from "../cloud/account-token.ts";
import { type ForwardWorkspaceRequest, longestRequest } from "../cloud/forward-request.ts";
import type { ChatStore } from "../workbench/chats/chat-store.ts";
import type { ShareSurroundings } from "../workbench/chats/sharing/share-files.ts";
import {
  localShareChoices,
  prepareLocalSharePayload,
} from "../workbench/chats/sharing/share-payload.ts";
import type { HandlersOf } from "./handlers.ts";

export interface ShareOperationsOptions {
  store: Pick<ChatStore, "open">;
  account: () => string | undefined;
  uploadIdentity: (uid: string) => AccountToken;
  forward: ForwardWorkspaceRequest;
  /** Whether a file of the chat is still there, as it was attached. */
  isAvailable: (chatId: string, attachment: ChatAttachment) => boolean;
  resolveFile: (chatId: string, path: string) => string | undefined;
}

/** A slow line takes minutes for all files of a share. In milliseconds. */
const longestUpload = 10 * 60_000;

/** A system may know no name for whoever started the program. */
function accountName(): string {
  try {
    return userInfo().username;
  } catch {
    return "";
  }
}

const shareList = z.array(shareRecordSchema);

/** Shows chats of this computer to others by a link. Those of the cloud are shared by the service alone. */
export function shareOperations(options: ShareOperationsOptions): HandlersOf<"shares"> {
  const { store, account, uploadIdentity, forward, isAvailable, resolveFile } = options;

  const tokenOfAccount = async () => {
    const uid = account();
    if (uid === undefined) throw new Error("Sign in before sharing.");
    const token = uploadIdentity(uid);
    await token();
    return token;
  };
  const surroundingsOf = (chatId: string): ShareSurroundings => ({
    home: homedir(),
    account: accountName(),
    isAvailable: (attachment) => isAvailable(chatId, attachment),
    resolveFile: (path) => resolveFile(chatId, path),
  });

  return {
    async "chats:share-options"(page, chatId) {
      const token = await tokenOfAccount();
      const chat = await store.open(chatId);
      const { chatKey, turns, assets } = await localShareChoices(chat, surroundingsOf(chatId));
      const path = `/v1/shares?chatId=${encodeURIComponent(chatKey)}`;
      const { status, data } = await forward(await token(), path, "GET");
      page.checkAccount(accountChanged);
      const shares = shareList.safeParse((isRecord(data) && data.shares) || []);
      if (status !== 200 || !shares.success) throw new Error("Share options could not be loaded.");
      return { turns, assets, shares: shares.data };
    },
    async "chats:share-publish"(page, chatId, settings, existing) {
      const token = await tokenOfAccount();
      const chat = await store.open(chatId);
      const payload = await prepareLocalSharePayload(chat, settings, surroundingsOf(chatId));
      // Beside the limit of each file there is one for a request, in which they travel as text.
      if (JSON.stringify(payload).length > longestRequest) {
        throw new Error("Selected files exceed the share size limit.");
      }
      const [path, method] = existing
        ? [`/v1/shares/${existing}`, "PATCH"]
        : ["/v1/shares", "POST"];
      const { status, data } = await forward(await token(), path, method, payload, randomUUID(), {
        timeoutMs: longestUpload,
      });
      page.checkAccount(accountChanged);
      const share = shareRecordSchema.safeParse(data);
      if (status !== 200 || !share.success) throw new Error("The share could not be published.");
      return share.data;
    },
  };
}
