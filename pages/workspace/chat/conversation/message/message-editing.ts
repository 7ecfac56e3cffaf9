import type { KeyboardEvent } from "react";

/** Which message is being edited, and what the conversation hears of it. It stays the same object. */
export interface MessageEditing {
  start: (turnId: string, index: number) => void;
  cancel: () => void;
  /** The edited message is on its way. */
  submitted: () => void;
}

/** Enter that only ends an input method's composition sends nothing. */
export const isSendKey = ({ key, nativeEvent, ...held }: KeyboardEvent): boolean =>
  key === "Enter" &&
  !nativeEvent.isComposing &&
  !(held.shiftKey || held.altKey || held.ctrlKey || held.metaKey);
