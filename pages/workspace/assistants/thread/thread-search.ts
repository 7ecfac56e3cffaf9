import type { TurnRecord } from "@zundra/protocol/records/turn";
import { assistantAgentText, assistantUserText } from "./message-texts.ts";
import { turnHasMedia } from "./thread-media.ts";

export type SearchFilter = "all" | "pinned" | "media";

const texts = new WeakMap<TurnRecord, string>();

/** All that can be found in a turn. No word that is typed goes over a line of NUL. */
function searchedText(turn: TurnRecord): string {
  const known = texts.get(turn);
  if (known !== undefined) return known;
  const said = [assistantUserText(turn), assistantAgentText(turn), turn.replyTo?.excerpt ?? ""];
  const text = said.join("\0").toLowerCase();
  texts.set(turn, text);
  return text;
}

/** The ids of the turns that match; the oldest comes first. */
export function searchThread(
  turns: readonly TurnRecord[],
  query: string,
  filter: SearchFilter,
): string[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted && filter === "all") return [];
  return turns
    .filter((turn) => filter !== "pinned" || turn.pinned)
    .filter((turn) => filter !== "media" || turnHasMedia(turn))
    .filter((turn) => searchedText(turn).includes(wanted))
    .map(({ id }) => id);
}
