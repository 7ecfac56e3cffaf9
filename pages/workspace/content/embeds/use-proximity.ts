import { useEffect, useState } from "react";
import type { RefObject } from "react";

export type Proximity = "hidden" | "near" | "visible";

/** In pixels. */
const nearDistance = 250;

/** How far an element is from what the reader sees. */
export function useProximity(element: RefObject<HTMLElement | null>, isWanted: boolean): Proximity {
  const [proximity, setProximity] = useState<Proximity>("hidden");
  useEffect(() => {
    const { current } = element;
    if (!current || !isWanted) return undefined;
    const seen = { isNear: false, isVisible: false };
    const root = current.closest(".conversation");
    const observe = (name: keyof typeof seen, margin: number) => {
      const observer = new IntersectionObserver(
        (entries) => {
          seen[name] = entries.at(-1)?.isIntersecting ?? false;
          setProximity(seen.isVisible ? "visible" : seen.isNear ? "near" : "hidden");
        },
        { root, rootMargin: `${margin}px 0px` },
      );
      observer.observe(current);
      return observer;
    };
    const observers = [observe("isNear", nearDistance), observe("isVisible", 0)];
    return () => {
      for (const observer of observers) observer.disconnect();
    };
  }, [element, isWanted]);
  return proximity;
}
