import { startTransition, useEffect, useState } from "react";

/** More than a window shows at once. */
const first = 6;

/**
 * How many turns are drawn: of a chat that has just been opened only the newest, so that it is there at once,
 * and the others right after that.
 */
export function useDrawnTurns(chatId: string, visibleTurns: number): number {
  const [wholeChat, setWholeChat] = useState<string>();
  useEffect(() => {
    // Not before these have been painted.
    let later: ReturnType<typeof setTimeout> | undefined;
    const frame = requestAnimationFrame(() => {
      later = setTimeout(() => startTransition(() => setWholeChat(chatId)));
    });
    return () => {
      cancelAnimationFrame(frame);
      clearTimeout(later);
    };
  }, [chatId]);
  return wholeChat === chatId ? visibleTurns : Math.min(first, visibleTurns);
}
