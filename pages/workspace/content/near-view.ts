import { useEffect, useState } from "react";
import type { RefObject } from "react";

const listeners = new WeakMap<Element, () => void>();

/** One for the whole page; `scrollMargin` counts also where something scrolls in itself. */
let observer: IntersectionObserver | undefined;

function observe(element: Element, listener: () => void): () => void {
  const options: IntersectionObserverInit & { scrollMargin: string } = {
    rootMargin: "600px",
    scrollMargin: "600px",
  };
  observer ??= new IntersectionObserver((entries) => {
    for (const { isIntersecting, target } of entries) {
      if (isIntersecting) listeners.get(target)?.();
    }
  }, options);
  listeners.set(element, listener);
  observer.observe(element);
  return () => observer?.unobserve(element);
}

/** True from the moment when an element comes near what the reader sees. */
export function useNearView(element: RefObject<Element | null>): boolean {
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    const { current } = element;
    return isNear || !current ? undefined : observe(current, () => setNear(true));
  }, [element, isNear]);
  return isNear;
}
