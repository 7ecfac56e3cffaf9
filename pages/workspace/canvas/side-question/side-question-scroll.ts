import { type RefObject, useLayoutEffect, useRef } from "react";
import type { SideQuestion } from "../../store/snapshot.ts";

/** So near its end, in pixels, a thread counts as being there. */
const nearEnd = 24;

/** Keeps the end of a growing thread in view, until the user scrolls up. */
export function useFollowedEnd(asked: SideQuestion): {
  place: RefObject<HTMLDivElement | null>;
  follow: () => void;
} {
  const place = useRef<HTMLDivElement>(null);
  const follows = useRef(true);

  useLayoutEffect(() => {
    const thread = place.current;
    if (!thread) return undefined;
    let last = thread.scrollTop;
    const onScroll = () => {
      const { scrollTop, scrollHeight, clientHeight } = thread;
      if (scrollTop < last - 2) follows.current = false;
      else if (scrollHeight - clientHeight - scrollTop <= nearEnd) follows.current = true;
      last = scrollTop;
    };
    thread.addEventListener("scroll", onScroll, { passive: true });
    return () => thread.removeEventListener("scroll", onScroll);
  }, []);

  useLayoutEffect(() => {
    const thread = place.current;
    if (thread && follows.current) thread.scrollTop = thread.scrollHeight;
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- it grows with every word
  }, [asked]);

  return {
    place,
    follow: () => {
      follows.current = true;
    },
  };
}
