import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { textStart } from "@zundra/protocol/values";
import type { Dialogs } from "@zundra/shell/desktop-shell";
import type { CloudExports } from "../cloud/cloud-exports.ts";
import { t } from "../texts.ts";
import type { ChatStore } from "../workbench/chats/chat-store.ts";
import {
  conversationAttachments,
  writeConversationExport,
} from "../workbench/chats/conversation-export.ts";
import type { HandlersOf } from "./handlers.ts";

const formats = {
  json: { name: "JSON", extension: "json" },
  markdown: { name: "Markdown", extension: "md" },
} as const;

const signIn = "Sign in before exporting.";

export interface ExportOperationsOptions {
  store: Pick<ChatStore, "open" | "summary">;
  /** Chats that aren't on this computer. */
  cloud: Pick<CloudExports, "load" | "write">;
  dialogs: Dialogs;
  /** Whether a file of the chat is still there, as it was attached. */
  isAvailable: (chatId: string, attachment: ChatAttachment) => boolean;
}

export function exportOperations(options: ExportOperationsOptions): HandlersOf<"chatExport"> {
  const { store, cloud, dialogs, isAvailable } = options;
  const isLocal = (chatId: string) => store.summary(chatId) !== undefined;
  const load = (chatId: string): Promise<ChatRecord> =>
    isLocal(chatId) ? store.open(chatId) : cloud.load(chatId);
  return {
    async "chats:export-info"(page, chatId) {
      const chat = await load(chatId);
      page.checkAccount(signIn);
      const attachments = conversationAttachments(chat);
      return {
        title: chat.title,
        attachments: attachments.map(({ id, name, kind }) => ({ id, name, kind })),
      };
    },
    async "chats:export"(page, chatId, { format, attachmentIds = [] }) {
      // What is said while the user looks for a place isn't part of it.
      const chat = structuredClone(await load(chatId));
      const { name, extension } = formats[format];
      const path = await dialogs.chooseSavePath(page.window.window, {
        title: t("export.title"),
        defaultPath: `${fileNameOf(chat.title)}.${extension}`,
        filters: [{ name, extensions: [extension] }],
        firstFolder: chat.scope === "folder" ? chat.cwd : undefined,
      });
      if (!path) return { canceled: true };
      page.checkAccount(signIn);
      const chosen = { format, attachmentIds };
      const result = isLocal(chatId)
        ? writeConversationExport(chat, path, chosen, (file) => isAvailable(chatId, file))
        : await cloud.write(chat, path, chosen);
      return { canceled: false, ...result };
    },
  };
}

// eslint-disable-next-line no-control-regex
const fileNameOf = (title: string) =>
  textStart(title.replace(/[\\/\0<>:"|?*]/g, "_"), 100) || "Conversation";
