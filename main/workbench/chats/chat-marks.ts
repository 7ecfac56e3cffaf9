import type { ChatChanges } from "@zundra/protocol/records/chat-input";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";

const isText = (value: unknown) => typeof value === "string";
const isFlag = (value: unknown) => typeof value === "boolean";
const isFeedback = (value: unknown) => [null, "up", "down"].includes(value as string | null);
const isEmoji = (value: unknown) => value === null || isText(value);

/** What a mark on a turn must carry besides the turn's id. */
const turnMarks = [
  ["turnFeedback", "feedback", isFeedback, "Invalid turn feedback."],
  ["turnBookmark", "bookmarked", isFlag, "Invalid turn bookmark."],
  ["turnReaction", "emoji", isEmoji, "Invalid turn reaction."],
  ["turnPin", "pinned", isFlag, "Invalid turn pin."],
] as const;

/** Fails with a sentence before anything is changed. */
export function checkMarks(changes: ChatChanges): void {
  if (!isFlag(changes.pinned ?? false)) throw new Error("Invalid pin state.");
  if (!isFlag(changes.unread ?? false)) throw new Error("Invalid unread state.");
  for (const [mark, field, isValid, refusal] of turnMarks) {
    const value: unknown = changes[mark];
    if (value === undefined) continue;
    const isMark = isRecord(value) && isText(value.turnId) && isValid(value[field]);
    if (!isMark) throw new Error(refusal);
  }
}

/** Sets the marks, and gives the turn that one of them is on. */
export function applyMarks(
  chat: ChatRecord,
  changes: ChatChanges,
  time: string,
): TurnRecord | undefined {
  const { pinned, unread, turnFeedback, turnBookmark, turnReaction, turnPin } = changes;
  if (pinned !== undefined) chat.pinned = pinned;
  if (unread) chat.unread = true;
  if (unread === false) delete chat.unread;

  const turnId = [turnFeedback, turnBookmark, turnReaction, turnPin].find(Boolean)?.turnId;
  const find = (mark: { turnId: string } | undefined) =>
    mark && chat.turns.find(({ id }) => id === mark.turnId);
  set(find(turnFeedback), "feedback", turnFeedback?.feedback ?? undefined);
  set(find(turnBookmark), "bookmarked", turnBookmark?.bookmarked || undefined);
  set(find(turnPin), "pinned", turnPin?.pinned || undefined);
  const reacted = find(turnReaction);
  if (reacted) set(reacted, "reactions", react(reacted, turnReaction?.emoji ?? null, time));
  return chat.turns.find(({ id }) => id === turnId);
}

function react({ reactions = [] }: TurnRecord, emoji: string | null, at: string) {
  const own = reactions.find(({ by }) => by === "user");
  const others = reactions.filter(({ by }) => by !== "user");
  const all = emoji && emoji !== own?.emoji ? [...others, { emoji, by: "user", at }] : others;
  return all.length > 0 ? all : undefined;
}

/** `undefined` takes the field away. */
function set<Name extends keyof TurnRecord>(
  turn: TurnRecord | undefined,
  name: Name,
  value: TurnRecord[Name] | undefined,
): void {
  if (!turn) return;
  if (value === undefined) delete turn[name];
  else turn[name] = value;
}
