import { useEffect, useImperativeHandle, useRef } from "react";
import type { KeyboardEvent, Ref } from "react";
import { isPreviewPress } from "../../../kit/preview-press.ts";

/** What is proposed for the text hears its keys first. */
export interface SuggestionKeys {
  /** Whether the key was for it. */
  onKeyDown(event: KeyboardEvent): boolean;
}

/** What a press in these leaves open. */
const ownPlaces = ".prompt-wrap, .composer-suggest, .zundra-tooltip, .zundra-osb-layer";

/** Closes what is proposed as soon as the user turns to something else. */
function useDismissal(dismiss: () => void): void {
  useEffect(() => {
    const onPress = ({ target }: Event) => {
      if (target instanceof Element && !target.closest(ownPlaces)) dismiss();
    };
    const onMessage = (event: MessageEvent) => {
      if (isPreviewPress(event)) dismiss();
    };
    document.addEventListener("pointerdown", onPress, true);
    window.addEventListener("message", onMessage);
    return () => {
      document.removeEventListener("pointerdown", onPress, true);
      window.removeEventListener("message", onMessage);
    };
  }, [dismiss]);
}

interface ListKeys {
  keys: Ref<SuggestionKeys>;
  count: number;
  active: number;
  /** What is still being looked for may be what the user means: choosing waits for it. */
  isLoading?: boolean;
  /** Keys that only this list knows. */
  onOtherKey?: (event: KeyboardEvent) => boolean;
  move: (index: number) => void;
  pick: (index: number, withTab: boolean) => void;
  dismiss: () => void;
}

const isPlain = ({ shiftKey, metaKey, ctrlKey }: KeyboardEvent) =>
  !shiftKey && !metaKey && !ctrlKey;

/** The keys that all lists of proposals have in common. */
export function useSuggestionKeys(list: ListKeys): void {
  const { keys, count, active, isLoading, onOtherKey, move, pick, dismiss } = list;
  const waiting = useRef<"Enter" | "Tab">(undefined);
  useDismissal(dismiss);
  useEffect(() => {
    if (isLoading || !waiting.current) return;
    const withTab = waiting.current === "Tab";
    waiting.current = undefined;
    if (count > 0) pick(active, withTab);
  });

  const isTaken = (event: KeyboardEvent): boolean => {
    const { key } = event;
    waiting.current = undefined;
    if (key === "Escape") dismiss();
    else if (onOtherKey?.(event)) return true;
    else if (isLoading && (key === "Tab" || (key === "Enter" && isPlain(event)))) {
      waiting.current = key;
    } else if (count === 0) return false;
    else if (key === "ArrowDown") move((active + 1) % count);
    else if (key === "ArrowUp") move((active + count - 1) % count);
    else if (key === "Tab" || (key === "Enter" && isPlain(event))) pick(active, key === "Tab");
    else return false;
    return true;
  };
  useImperativeHandle(keys, () => ({
    onKeyDown(event) {
      const taken = isTaken(event);
      if (taken) {
        event.preventDefault();
        event.stopPropagation();
      }
      return taken;
    },
  }));
}
