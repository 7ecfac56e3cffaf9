import type { ChatRecord } from "@zundra/protocol/records/chat";

/** What a chat is at the moment, to bring it back to if it can't be saved as it is to be. */
export const fieldsOf = ({ turns, ...fields }: ChatRecord): ChatRecord => ({
  ...fields,
  turns: [...turns],
});

/** Brings the chat back to what it was, in the same record. */
export function restoreFields(chat: ChatRecord, before: ChatRecord): void {
  for (const name of Object.keys(chat)) {
    if (!(name in before)) delete chat[name as keyof ChatRecord];
  }
  Object.assign(chat, before);
}
