/** Puts `text` in the place of what stands between two places, so that the user can undo it. */
export function replaceText(
  field: HTMLTextAreaElement,
  text: string,
  [start, end]: readonly [number, number],
): void {
  field.focus({ preventScroll: true });
  field.setSelectionRange(start, end);
  const done = text
    ? document.execCommand("insertText", false, text)
    : start === end || document.execCommand("delete");
  // A browser may refuse; then there is only nothing to undo.
  if (!done) field.setRangeText(text, start, end, "end");
}

/** What differs between two texts: a range of the first, and what stands there in the other. */
function difference(before: string, now: string): { range: [number, number]; text: string } {
  const shorter = Math.min(before.length, now.length);
  let start = 0;
  while (start < shorter && before[start] === now[start]) start += 1;
  let kept = 0;
  while (kept < shorter - start && before.at(-1 - kept) === now.at(-1 - kept)) kept += 1;
  return { range: [start, before.length - kept], text: now.slice(start, now.length - kept) };
}

/** Shows what the program has made of the text; the caret stays behind what has changed. */
export function showChangedText(field: HTMLTextAreaElement, text: string): void {
  const { range, text: inserted } = difference(field.value, text);
  replaceText(field, inserted, range);
}
