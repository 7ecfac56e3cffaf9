import type { TurnRecord } from "@zundra/protocol/records/turn";
import { useCallback, useEffect, useMemo } from "react";
import { useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { useOfChat } from "../use-of-chat.ts";
import { type SearchFilter, searchThread } from "./thread-search.ts";

interface Search {
  isOpen: boolean;
  query: string;
  filter: SearchFilter;
  /** The match to which the user has gone, in one state of the list. */
  chosen?: { index: number; list: string };
}

const closed: Search = { isOpen: false, query: "", filter: "all" };
const noTurns: readonly TurnRecord[] = [];

export interface ThreadSearch {
  searchOpen: boolean;
  setSearchOpen: (isOpen: boolean) => void;
  searchQuery: string;
  setSearchQuery: (query: string) => void;
  searchFilter: SearchFilter;
  setSearchFilter: (filter: SearchFilter) => void;
  /** The ids of the turns; the oldest comes first. */
  searchMatches: ReadonlySet<string>;
  searchIndex: number;
  activeSearchTurnId: string | undefined;
  /** After the last one comes the first. */
  nextSearchMatch: () => void;
  prevSearchMatch: () => void;
}

export function useThreadSearch(
  chatId: string | undefined,
  jumpToTurn: (turnId: string) => void,
): ThreadSearch {
  const [search, change] = useOfChat(chatId, closed);
  const { isOpen, query, filter, chosen } = search;
  const turns = useWorkspaceValue(({ chat }) => (isOpen && chat ? chat.turns : noTurns));
  const matches = useMemo(() => searchThread(turns, query, filter), [turns, query, filter]);

  const count = matches.length;
  const list = `${filter} ${count} ${query}`;
  const index = chosen?.list === list ? chosen.index : count - 1;
  const activeTurnId = matches[index];
  useEffect(() => {
    if (activeTurnId !== undefined) jumpToTurn(activeTurnId);
  }, [activeTurnId, jumpToTurn]);

  const step = useCallback(
    (by: number) => {
      if (count > 0) change({ chosen: { index: (index + by + count) % count, list } });
    },
    [change, index, count, list],
  );
  return useMemo(
    () => ({
      searchOpen: isOpen,
      setSearchOpen: (isNowOpen) => change(isNowOpen ? { isOpen: true } : closed),
      searchQuery: query,
      setSearchQuery: (next) => change({ query: next }),
      searchFilter: filter,
      setSearchFilter: (next) => change({ filter: next }),
      searchMatches: new Set(matches),
      searchIndex: index,
      activeSearchTurnId: activeTurnId,
      nextSearchMatch: () => step(1),
      prevSearchMatch: () => step(-1),
    }),
    [isOpen, query, filter, matches, index, activeTurnId, change, step],
  );
}
