import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { Dialogs } from "@zundra/shell/desktop-shell";
import { textStart } from "@zundra/protocol/values";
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

export interface ExportOperationsOptions {
  store: Pick<ChatStore, "open">;
  dialogs: Dialogs;
  /** Whether a file of the chat is still there, as it was attached. */
  isAvailable: (chatId: string, attachment: ChatAttachment) => boolean;
}

export function exportOperations(options: ExportOperationsOptions): HandlersOf<"chatExport"> {
  const { store, dialogs, isAvailable } = options;
  return {
    async "chats:export-info"(_page, chatId) {
      const chat = await store.open(chatId);
      const attachments = conversationAttachments(chat);
      return {
        title: chat.title,
        attachments: attachments.map(({ id, name, kind }) => ({ id, name, kind })),
      };
    },
    async "chats:export"(page, chatId, { format, attachmentIds = [] }) {
      // What is said while the user looks for a place isn't part of it.
      const chat = structuredClone(await store.open(chatId));
      const { name, extension } = formats[format];
      const path = await dialogs.chooseSavePath(page.window.window, {
        title: "Export chat",
        defaultPath: `${fileNameOf(chat.title)}.${extension}`,
        filters: [{ name, extensions: [extension] }],
      });
      if (!path) return { canceled: true };
      page.checkAccount("Sign in before exporting.");
      const result = writeConversationExport(chat, path, { format, attachmentIds }, (attachment) =>
        isAvailable(chatId, attachment),
      );
      return { canceled: false, ...result };
    },
  };
}

// eslint-disable-next-line no-control-regex
const fileNameOf = (title: string) =>
  textStart(title.replace(/[\\/\0<>:"|?*]/g, "_"), 100) || "Conversation";
