import { useEffect, useRef } from "react";
import type { FocusEvent } from "react";
import { focusPrompt } from "../store/composer/prompt.ts";

/**
 * Who answers by keyboard stands on a button that is gone after it: then the composer below has the
 * focus, and not nobody.
 */
export function useFocusAfter() {
  const isInside = useRef(false);
  useEffect(
    () => () => {
      const isNowhere = !document.activeElement || document.activeElement === document.body;
      if (isInside.current && isNowhere) focusPrompt();
    },
    [],
  );
  return {
    onFocus: () => {
      isInside.current = true;
    },
    onBlur: ({ currentTarget, relatedTarget }: FocusEvent) => {
      // A button that can't be used for a moment loses the focus to nobody.
      if (relatedTarget && !currentTarget.contains(relatedTarget)) isInside.current = false;
    },
  };
}
