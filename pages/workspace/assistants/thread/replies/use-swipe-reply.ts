import { useRef } from "react";
import type { TouchEvent } from "react";

/** Pixels: from where a finger moves the row, how far that goes, and from where it answers the message. */
const swipe = { from: 8, farthest: 54, replies: 36, scrolls: 24 };

/** A finger that pulls a message aside answers it. */
export function useSwipeReply(reply: () => void) {
  const start = useRef<{ x: number; y: number; shift: number }>(undefined);
  const drop = (row: HTMLElement): number => {
    const shift = start.current?.shift ?? 0;
    start.current = undefined;
    row.style.removeProperty("translate");
    return shift;
  };
  return {
    onTouchStart: ({ touches }: TouchEvent) => {
      const touch = touches.length === 1 ? touches.item(0) : undefined;
      start.current = touch ? { x: touch.clientX, y: touch.clientY, shift: 0 } : undefined;
    },
    onTouchMove: ({ touches, currentTarget }: TouchEvent<HTMLElement>) => {
      const touch = touches.item(0);
      if (!start.current || !touch) return;
      const across = touch.clientX - start.current.x;
      const down = Math.abs(touch.clientY - start.current.y);
      if (down > swipe.scrolls && down > Math.abs(across)) drop(currentTarget);
      else if (across > swipe.from) {
        start.current.shift = Math.min(swipe.farthest, across * 0.65);
        currentTarget.style.translate = `${start.current.shift}px`;
      }
    },
    onTouchEnd: ({ currentTarget }: TouchEvent<HTMLElement>) => {
      if (drop(currentTarget) >= swipe.replies) reply();
    },
    onTouchCancel: ({ currentTarget }: TouchEvent<HTMLElement>) => void drop(currentTarget),
  };
}
