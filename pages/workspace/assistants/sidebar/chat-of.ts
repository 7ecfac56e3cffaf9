import { isBotChatId } from "@zundra/protocol/chat-list";
import type { ChatRow, WorkspaceSnapshot } from "../../store/snapshot.ts";

let last: { chats: readonly ChatRow[]; own: ReadonlyMap<string, ChatRow> } | undefined;

/** The row of an assistant's conversation. There may be thousands of others, and each view asks after every change. */
export function chatOf({ chats }: Pick<WorkspaceSnapshot, "chats">, id: string) {
  if (last?.chats !== chats) {
    const own = chats.filter((chat) => isBotChatId(chat.id));
    last = { chats, own: new Map(own.map((chat) => [chat.id, chat])) };
  }
  return last.own.get(id);
}
