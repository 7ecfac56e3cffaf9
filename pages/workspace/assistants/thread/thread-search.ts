import type { TurnRecord } from "@zundra/protocol/records/turn";
import { assistantAgentText, assistantUserText } from "./message-texts.ts";
import { turnHasMedia } from "./thread-media.ts";

export type SearchFilter = "all" | "pinned" | "media";

const texts = new WeakMap<TurnRecord, string>();

/** All that can be found in a turn. Nothing that is typed goes over a NUL. */
function searchedText(turn: TurnRecord): string {
  const known = texts.get(turn);
  if (known !== undefined) return known;
  const said = [assistantUserText(turn), assistantAgentText(turn), turn.replyTo?.excerpt ?? ""];
  const text = said.join("\0").toLowerCase();
  texts.set(turn, text);
  return text;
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
  return turns
    .filter((turn) => filter !== "pinned" || turn.pinned)
    .filter((turn) => filter !== "media" || turnHasMedia(turn))
    .filter((turn) => {
      const text = searchedText(turn);
      if (text.includes(wanted)) return true;
      // Taking out the marks costs more than all the rest, and few turns have all the words.
      return (
        words.length > 1 &&
        words.every((word) => text.includes(word)) &&
        asRead(text).includes(wanted)
      );
    })
    .map(({ id }) => id);
}
