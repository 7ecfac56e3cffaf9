import { startTransition, useEffect, useLayoutEffect, useState } from "react";
import type { RefObject } from "react";
import { afterPaint } from "../../kit/after-paint.ts";

interface DrawnTurns {
  /** How many turns are drawn. */
  drawn: number;
  /** The others follow when these have been painted. */
  isFirst: boolean;
  isPainted: boolean;
}

/**
 * Of a chat that has just been opened only the turns that can be seen are drawn, so that it is there at once,
 * and the others right after that.
 */
export function useDrawnTurns(
  box: RefObject<HTMLElement | null>,
  chatId: string,
  turnCount: number,
  visibleTurns: number,
): DrawnTurns {
  const [paintedChat, setPaintedChat] = useState<string>();
  const [wholeChat, setWholeChat] = useState<string>();
  const hasTurns = turnCount > 0;
  useEffect(() => {
    if (!hasTurns) return undefined;
    return afterPaint(() => {
      setPaintedChat(chatId);
      // While an answer streams in, this may take a second.
      startTransition(() => setWholeChat(chatId));
    });
  }, [chatId, hasTurns]);

  /** How many turns have filled the window, chat by chat. */
  const [filling] = useState(() => new Map<string, number>());
  const [first, setFirst] = useState({ chatId, count: 1 });
  const isFirst = wholeChat !== chatId;
  // Of a chat that is seen for the first time one, and twice as many as long as there is room.
  const count = (first.chatId === chatId ? first.count : filling.get(chatId)) ?? 1;
  useLayoutEffect(() => {
    if (!box.current || !isFirst || !hasTurns) return;
    const { scrollHeight, clientHeight } = box.current;
    if (scrollHeight > clientHeight || count >= Math.min(turnCount, visibleTurns)) {
      filling.set(chatId, count);
      // oxlint-disable-next-line react/set-state-in-effect -- only the layout tells whether they fill the window
    } else setFirst({ chatId, count: 2 * count });
  }, [box, chatId, isFirst, hasTurns, count, turnCount, visibleTurns, filling]);

  const drawn = isFirst ? Math.min(count, visibleTurns) : visibleTurns;
  return { drawn, isFirst, isPainted: paintedChat === chatId };
}
