import { applyChange, changeBetween, type TextChange } from "@zundra/protocol/text-change";
import { useCallback, useLayoutEffect, useRef, useState } from "react";
import type { KeyboardEvent, SyntheticEvent } from "react";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { replaceText, showChange } from "./field-text.ts";
import { PromptHistory } from "./prompt-history.ts";

/** In characters: the browser takes much longer to take out more, if that can be undone. */
const shortText = 4096;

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
  /** What left the field last. */
  const gone = useRef("");
  const [history] = useState(() => new PromptHistory());
  const isWriting = useRef(false);
  const isFollowing = useRef(false);
  const [caret, setCaret] = useState(draft.length);

  const show = useCallback(
    (change: TextChange) => {
      const element = field.current;
      if (!element) return;
      held.current = applyChange(element.value, change);
      history.leave();
      if (held.current === "") gone.current = element.value;
      isFollowing.current = true;
      const isUndoable = held.current !== "" || element.value.length < shortText;
      if (isUndoable && document.activeElement === element) showChange(element, change);
      else element.value = held.current;
      isFollowing.current = false;
    },
    [history],
  );

  // Two texts alone don't tell which of the same words has gone, and where the user is now.
  useLayoutEffect(() => store.composer.onTextChange(show), [store, show]);

  useLayoutEffect(() => {
    if (held.current !== draft) show(changeBetween(held.current, draft));
  }, [draft, show]);

  const onSelect = ({ currentTarget }: FieldEvent) => setCaret(currentTarget.selectionStart);

  const onInput = (event: FieldEvent) => {
    onSelect(event);
    if (isFollowing.current) return;
    const { value } = event.currentTarget;
    const { inputType } = event.nativeEvent as InputEvent;
    // After a message has gone, the next one begins anew: undoing ends there.
    if (inputType === "historyUndo" && held.current === "" && value === gone.current) {
      // The browser first has to note what it has undone.
      setTimeout(() => document.execCommand("redo"));
      return;
    }
    held.current = value;
    if (!isWriting.current) history.leave();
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
