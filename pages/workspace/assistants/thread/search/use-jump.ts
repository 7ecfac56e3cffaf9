import { useCallback, useEffect, useRef, useState } from "react";
import { useWorkspace } from "../../../store/workspace-context.tsx";

/** How long a turn stands out to which one has jumped, in milliseconds. */
const highlightTime = 1400;
/** Turns that are drawn above it, so that it isn't the first one. */
const above = 10;

/** The way to a message, which then stands out for a moment. */
export function useJump(): {
  highlightedTurnId: string | undefined;
  jumpToTurn: (turnId: string) => void;
} {
  const { store } = useWorkspace();
  const [highlightedTurnId, highlight] = useState<string>();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  const jumpToTurn = useCallback(
    (turnId: string) => {
      const { chat, visibleTurns } = store.getSnapshot();
      const place = chat?.turns.findIndex(({ id }) => id === turnId) ?? -1;
      if (!chat || place < 0) return;
      const distance = chat.turns.length - place;
      if (distance > visibleTurns) store.ui.setUi({ visibleTurns: distance + above });
      store.chats.revealTurn({ chatId: chat.id, turnId, isCentred: true });
      highlight(turnId);
      clearTimeout(timer.current);
      timer.current = setTimeout(() => highlight(undefined), highlightTime);
    },
    [store],
  );
  return { highlightedTurnId, jumpToTurn };
}
