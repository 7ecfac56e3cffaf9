import { withoutMarks } from "@zundra/protocol/previews";
import type { ReplyTarget, TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { contentText } from "@zundra/protocol/turn-text";
import { messageTextOf } from "../../../chat/conversation/turn/turn-items.ts";
import { userMessageOf } from "../../../store/turns/user-message.ts";

type Items = Pick<TurnRecord, "items">;

const isFilled = (text: string | undefined) => text !== undefined && text.trim() !== "";

const userTexts = new WeakMap<TurnItem, string>();

function userTextOf(item: TurnItem): string {
  const known = userTexts.get(item);
  if (known !== undefined) return known;
  const own = [item.displayText, item.text].find(isFilled);
  const text = (own ?? contentText(item.content)).trim();
  userTexts.set(item, text);
  return text;
}

/** What the user said in a turn. */
export function assistantUserText({ items }: Items): string {
  const message = items.find(({ type }) => type === "userMessage");
  return message ? userTextOf(message) : "";
}

/** All that the assistant said in a turn. */
export const assistantAgentText = ({ items }: Items): string =>
  items
    .filter(({ type }) => type === "agentMessage")
    .map(messageTextOf)
    .filter(Boolean)
    .join("\n\n");

/** The same as it is read: without the marks of its Markdown. */
const assistantSpokenText = (turn: Items): string => withoutMarks(assistantAgentText(turn));

export const inOneLine = (text: string): string => text.replace(/\s+/g, " ").trim();

/** What one line tells of a turn: the answer, or what was asked. */
export const turnSummary = (turn: Items): string =>
  inOneLine(assistantSpokenText(turn) || assistantUserText(turn));

const longest = { authorName: 120, excerpt: 240, selectedText: 1000, attachmentName: 240 };

/** One side of a turn, as the next message answers it. */
export function assistantQuote(
  turn: Pick<TurnRecord, "id" | "items">,
  role: ReplyTarget["role"],
  authorName: string,
  selection = "",
): ReplyTarget {
  const isUser = role === "user";
  const selected = inOneLine(selection);
  const said = selected || inOneLine(isUser ? assistantUserText(turn) : assistantSpokenText(turn));
  const attachment = isUser ? userMessageOf(turn).attachments[0]?.name : undefined;
  return {
    turnId: turn.id,
    role,
    authorName: authorName.slice(0, longest.authorName),
    excerpt: said.slice(0, longest.excerpt) || attachment?.slice(0, longest.excerpt) || "…",
    ...(selected && { selectedText: selected.slice(0, longest.selectedText) }),
    ...(attachment && { attachmentName: attachment.slice(0, longest.attachmentName) }),
  };
}

/** What a quote shows: the words that were chosen, else the beginning of the message. */
export function quotedText({ selectedText, excerpt, attachmentName }: ReplyTarget): string {
  if (selectedText) return selectedText;
  if (!attachmentName) return excerpt;
  return excerpt === attachmentName ? `📎 ${excerpt}` : `📎 ${attachmentName} · ${excerpt}`;
}
