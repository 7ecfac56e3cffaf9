import { isChatActive } from "@zundra/protocol/chat-list";
import type { ChatRow } from "../snapshot.ts";

let last: { chats: readonly ChatRow[]; isAny: boolean } | undefined;

/**
 * Whether an agent is at work in any of the chats. Many ask after every change, each letter of a draft
 * among them, and there may be thousands of chats: they are looked through once.
 */
export function isAnyChatActive(chats: readonly ChatRow[]): boolean {
  if (last?.chats !== chats) last = { chats, isAny: chats.some(isChatActive) };
  return last.isAny;
}
