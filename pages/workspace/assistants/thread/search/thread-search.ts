import type { TurnRecord } from "@zundra/protocol/records/turn";
import { assistantAgentText, assistantUserText } from "../messages/message-texts.ts";
import { turnHasMedia } from "../thread-media.ts";

export type SearchFilter = "all" | "pinned" | "media";

const texts = new WeakMap<TurnRecord, readonly string[]>();

/** All that can be found in a turn. */
function searchedTexts(turn: TurnRecord): readonly string[] {
  const known = texts.get(turn);
  if (known) return known;
  const said = [assistantUserText(turn), assistantAgentText(turn), turn.replyTo?.excerpt ?? ""];
  const searched = said.filter(Boolean).map((text) => text.toLowerCase());
  texts.set(turn, searched);
  return searched;
}

/** Without the marks of Markdown within a sentence: they part no words for who reads it. */
const asRead = (text: string): string => text.replace(/[*`~]+/g, "");

/** The ids of the turns that match; the oldest comes first. */
export function searchThread(
  turns: readonly TurnRecord[],
  query: string,
  filter: SearchFilter,
): string[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted && filter === "all") return [];
  const words = wanted.split(" ");
  const isFound = (text: string): boolean =>
    text.includes(wanted) ||
    // Taking out the marks costs more than all the rest, and few messages have all the words.
    (words.length > 1 &&
      words.every((word) => text.includes(word)) &&
      asRead(text).includes(wanted));
  return turns
    .filter((turn) => filter !== "pinned" || turn.pinned)
    .filter((turn) => filter !== "media" || turnHasMedia(turn))
    .filter((turn) => !wanted || searchedTexts(turn).some(isFound))
    .map(({ id }) => id);
}
