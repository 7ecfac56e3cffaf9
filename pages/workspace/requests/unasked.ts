import { useCallback } from "react";

/** So long, in milliseconds, whatever appears unasked takes no click and no key. */
const guard = 500;

const events = ["click", "keydown", "mousedown", "submit"] as const;

/**
 * For an element that appears while somebody is doing something else: what they press in the first
 * moment was meant for what stood there before.
 */
export function useUnaskedGuard(): (element: HTMLElement | null) => (() => void) | undefined {
  return useCallback((element) => {
    if (!element) return undefined;
    const listening = new AbortController();
    const stop = (event: Event) => {
      // Whoever goes on with the Tab key or leaves by it may do so.
      if (event instanceof KeyboardEvent && event.key === "Tab") return;
      event.preventDefault();
      event.stopPropagation();
    };
    for (const name of events) {
      element.addEventListener(name, stop, { capture: true, signal: listening.signal });
    }
    const timer = setTimeout(() => listening.abort(), guard);
    return () => {
      clearTimeout(timer);
      listening.abort();
    };
  }, []);
}
