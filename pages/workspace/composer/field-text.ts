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
