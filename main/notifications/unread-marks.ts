import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { OpenWindow, OpenWindows } from "../open-windows.ts";
import type { ChatStore } from "../workbench/chats/chat-store.ts";

export interface UnreadMarksOptions {
  chats: Pick<ChatStore, "get" | "changed">;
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

  /** False when the chat is archived. */
  markUnread(chatId: string): boolean {
    const { chats } = this.#options;
    const chat = chats.get(chatId);
    if (chat.archived) return false;
    if (!chat.unread) chats.changed(Object.assign(chat, { unread: true }), true, false);
    return true;
  }

  titleOf(chatId: string): string | undefined {
    return this.#find(chatId)?.title;
  }

  /** The user has the window in front of them. A chat at work stays marked: its answer is yet to come. */
  seen({ chatId }: OpenWindow): void {
    const chat = chatId === null ? undefined : this.#find(chatId);
    if (!chat?.unread || chat.status === "running") return;
    const { chats, summaryOf, windows } = this.#options;
    // Written a little later: a window that comes forward must not wait for the disk.
    chats.changed(Object.assign(chat, { unread: false }), false, false);
    const row = summaryOf(chat.id);
    const event = { type: "chat-updated", chatId: chat.id } as const;
    if (row) windows.broadcast("workbench:event", { ...event, chat: { ...row } });
  }

  /** Chats of the cloud aren't kept here, and a damaged file can't be read. */
  #find(chatId: string): ChatRecord | undefined {
    try {
      return this.#options.chats.get(chatId);
    } catch {
      return undefined;
    }
  }
}
