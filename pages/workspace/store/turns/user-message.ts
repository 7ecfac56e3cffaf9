import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { contentText } from "@zundra/protocol/turn-text";

/** What the user sent with a turn. */
export interface UserMessage {
  text: string;
  attachments: readonly ChatAttachment[];
}

const textOfMessage = ({ displayText, text, content }: TurnItem) =>
  (displayText ?? text ?? contentText(content)).trim();

export function userMessageOf({ items }: Pick<TurnRecord, "items">): UserMessage {
  const item = items.find(({ type }) => type === "userMessage");
  return { text: item ? textOfMessage(item) : "", attachments: item?.attachments ?? [] };
}

export const isEmptyMessage = ({ text, attachments }: UserMessage): boolean =>
  text.trim() === "" && attachments.length === 0;
