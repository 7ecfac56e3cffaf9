import type { TurnRecord } from "@zundra/protocol/records/turn";
import type { ChatRow, OpenChat } from "../snapshot.ts";

/** What rows of the list and open chats have in common. */
export type ChatFields = Omit<OpenChat & ChatRow, "turns">;

/**
 * What the page shows of a chat before the main process says the same: a new title, a message on its way,
 * a turn that was stopped. Nothing of it is written into what the main process told, so taking it back
 * means to leave it out. Whoever has changed what an overlay gives calls `records.refresh(chatId)`.
 */
export interface ChatOverlay {
  /** Other values of the chat's own fields, in the list and where it is open. */
  fields?(chat: Readonly<ChatFields>): Partial<ChatFields> | undefined;
  /** The turns as they are to be shown. Those that stay as they are keep their objects. */
  turns?(turns: readonly TurnRecord[], chatId: string): readonly TurnRecord[];
}
