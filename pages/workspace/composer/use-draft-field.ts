import { useLayoutEffect, useRef, useState } from "react";
import type { KeyboardEvent, SyntheticEvent } from "react";
import { useWorkspace, useWorkspaceValue } from "../store/workspace-context.tsx";
import { replaceText, showChangedText } from "./field-text.ts";
import { PromptHistory } from "./prompt-history.ts";

type FieldEvent = SyntheticEvent<HTMLTextAreaElement>;

/**
 * The text field and the draft, each following the other. The field keeps its text by itself: so the
 * browser can undo, and a key costs no more in a long text than in a short one.
 */
export function useDraftField() {
  const { store } = useWorkspace();
  const draft = useWorkspaceValue((snapshot) => snapshot.draft);
  const [first] = useState(draft);
  const field = useRef<HTMLTextAreaElement>(null);
  /** What the field holds. */
  const held = useRef(draft);
  /** The chat whose draft that is. */
  const shown = useRef(store.getSnapshot().selected);
  const [history] = useState(() => new PromptHistory());
  const isWriting = useRef(false);
  const [caret, setCaret] = useState(draft.length);

  useLayoutEffect(() => {
    const element = field.current;
    if (!element || held.current === draft) return;
    const { selected } = store.getSnapshot();
    const isOther = selected !== shown.current;
    shown.current = selected;
    held.current = draft;
    history.leave();
    // After a message has gone, the next one begins anew; so does the draft of another chat.
    if (draft && !isOther && document.activeElement === element) showChangedText(element, draft);
    else element.value = draft;
  }, [draft, history, store]);

  const onSelect = ({ currentTarget }: FieldEvent) => setCaret(currentTarget.selectionStart);

  const onInput = (event: FieldEvent) => {
    const { value } = event.currentTarget;
    held.current = value;
    if (!isWriting.current) history.leave();
    onSelect(event);
    store.composer.setDraft(value);
  };

  /** Writes in the user's place. */
  const write = (text: string, range: readonly [number, number]) => {
    if (!field.current) return;
    isWriting.current = true;
    replaceText(field.current, text, range);
    isWriting.current = false;
  };

  /** Whether the key brought back an earlier message. */
  const onHistoryKey = (event: KeyboardEvent): boolean => {
    const { key, shiftKey, altKey, ctrlKey, metaKey } = event;
    if (shiftKey || altKey || ctrlKey || metaKey) return false;
    const { draft, chat } = store.getSnapshot();
    const found =
      key === "ArrowUp"
        ? history.older(draft, chat?.turns ?? [])
        : key === "ArrowDown"
          ? history.newer(draft)
          : undefined;
    if (found === undefined) return false;
    event.preventDefault();
    write(found, [0, draft.length]);
    return true;
  };

  return { field, first, draft, caret, onInput, onSelect, onHistoryKey, write };
}

export type DraftField = ReturnType<typeof useDraftField>;
