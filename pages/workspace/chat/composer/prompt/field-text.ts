import { placeAfter, type TextChange } from "@zundra/protocol/text-change";

/**
 * Inserted as text, each line takes milliseconds; as elements, thousands take as long as one. A break at the end is
 * taken for the end of the last line, and left out.
 */
function insertLines(text: string): boolean {
  const escaped = text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  const lines = escaped.replaceAll("\n", "<br>").replace(/<br>$/, "<br><br>");
  return document.execCommand("insertHTML", false, lines);
}

const insert = (text: string) =>
  text.includes("\n") ? insertLines(text) : document.execCommand("insertText", false, text);

/** Puts `text` in the place of what stands between two places, so that the user can undo it. */
export function replaceText(
  field: HTMLTextAreaElement,
  text: string,
  [start, end]: readonly [number, number],
): void {
  field.focus({ preventScroll: true });
  field.setSelectionRange(start, end);
  const done = text ? insert(text) : start === end || document.execCommand("delete");
  // A browser may refuse; then there is only nothing to undo.
  if (!done) field.setRangeText(text, start, end, "end");
}

/** Shows what the program has changed in the text, while the user goes on where they are. */
export function showChange(field: HTMLTextAreaElement, change: TextChange): void {
  const { selectionStart, selectionEnd, selectionDirection } = field;
  replaceText(field, change.inserted, [change.at, change.at + change.removed]);
  const [start, end] = [placeAfter(selectionStart, change), placeAfter(selectionEnd, change)];
  field.setSelectionRange(start, end, selectionDirection);
}
