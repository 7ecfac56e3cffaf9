import type { TurnRecord } from "@zundra/protocol/records/turn";
import { createContext, useContext, useMemo } from "react";
import { isTurnRunning } from "./turn-items.ts";

/** What items need to know of their turn. It stays the same object while the turn goes on. */
export interface TurnFacts extends Pick<
  TurnRecord,
  "id" | "agent" | "billingSource" | "transport" | "startedAt"
> {
  isRunning: boolean;
}

export const TurnFactsContext = createContext<TurnFacts>({
  id: "",
  startedAt: "",
  isRunning: false,
});

export const useTurnFacts = (): TurnFacts => useContext(TurnFactsContext);

export function useFactsOfTurn(turn: TurnRecord): TurnFacts {
  const { id, agent, billingSource, transport, startedAt } = turn;
  const isRunning = isTurnRunning(turn);
  return useMemo(
    () => ({ id, agent, billingSource, transport, startedAt, isRunning }),
    [id, agent, billingSource, transport, startedAt, isRunning],
  );
}
