import { createContext, useContext } from "react";
import type { CardItem } from "../card-call.ts";
import { mediaResultOf } from "./media-result.ts";
import type { MediaResult } from "./media-result.ts";

/** The searches of a turn by item, each without what an earlier one shows already. */
export const MediaResultsContext = createContext<ReadonlyMap<string, MediaResult>>(new Map());

/** What a call found and no other before it. */
export function useMediaResult(item: CardItem): MediaResult {
  return useContext(MediaResultsContext).get(item.id) ?? mediaResultOf(item) ?? {};
}
