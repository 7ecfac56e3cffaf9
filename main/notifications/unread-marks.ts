import type { ChatSummary } from "@zundra/protocol/records/chat";
import type { OpenWindow, OpenWindows } from "../open-windows.ts";
import type { ChatStore } from "../workbench/chats/chat-store.ts";

export interface UnreadMarksOptions {
  chats: Pick<ChatStore, "summary" | "setFields">;
  /** The chat's row as windows know it. */
  summaryOf: (chatId: string) => ChatSummary | undefined;
  windows: Pick<OpenWindows, "broadcast">;
}

/** Marks the chats in which something has happened that the user hasn't seen. */
export class UnreadMarks {
  readonly #options: UnreadMarksOptions;

  constructor(options: UnreadMarksOptions) {
    this.#options = options;
  }

  /** False when the chat is archived. Fails for a chat that isn't kept here. */
  markUnread(chatId: string): boolean {
    const { chats } = this.#options;
    const chat = chats.summary(chatId);
    if (chat?.archived) return false;
    if (!chat?.unread) chats.setFields(chatId, { unread: true }, true, false);
    return true;
  }

  titleOf(chatId: string): string | undefined {
    return this.#options.chats.summary(chatId)?.title;
  }

  /** The user has the window in front of them. A chat at work stays marked: its answer is yet to come. */
  seen({ chatId }: OpenWindow): void {
    const { chats, summaryOf, windows } = this.#options;
    const chat = chatId === null ? undefined : chats.summary(chatId);
    if (!chat?.unread || chat.status === "running") return;
    // Written a little later: a window that comes forward must not wait for the disk.
    chats.setFields(chat.id, { unread: false }, false, false);
    const row = summaryOf(chat.id);
    const event = { type: "chat-updated", chatId: chat.id } as const;
    if (row) windows.broadcast("workbench:event", { ...event, chat: { ...row } });
  }
}
