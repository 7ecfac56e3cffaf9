import { turnActivityTime } from "@zundra/protocol/chat-list";
import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { activityText } from "@zundra/protocol/turn-text";
import { textStart } from "@zundra/protocol/values";

/** Enough to tell what a chat came to, and little enough for thousands of chats. */
const wordsLength = 240;

export function summarize(record: ChatRecord): ChatSummary {
  const { turns, ...fields } = record;
  const lastTurnActivityAt = turnActivityTime(turns.at(-1));
  const lastWords = lastAnswer(turns);
  return Object.assign(fields, {
    turnCount: turns.length,
    ...(lastTurnActivityAt && { lastTurnActivityAt }),
    ...(lastWords && { lastWords }),
  });
}

/** The chat's own fields, which are all but its turns. */
export function withoutCounts(summary: ChatSummary): Omit<ChatRecord, "turns"> {
  const { turnCount: _count, lastTurnActivityAt: _time, lastWords: _words, ...fields } = summary;
  return fields;
}

function lastAnswer(turns: readonly TurnRecord[]): string | undefined {
  for (let place = turns.length - 1; place >= 0; place -= 1) {
    const answer = turns[place]?.items.findLast((item) => wordsOf(item) !== "");
    if (answer) return wordsOf(answer);
  }
  return undefined;
}

/** An answer can be long, and it is looked at whenever it has grown. */
function wordsOf(item: TurnItem): string {
  if (item.type !== "agentMessage") return "";
  const text = item.text?.slice(0, 4 * wordsLength);
  return textStart(activityText(text === undefined ? item : { ...item, text }), wordsLength);
}
