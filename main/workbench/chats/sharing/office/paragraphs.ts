/** A text as it stands between two tags. */
export interface Words {
  text: string;
}

const oneLine = (words: readonly Words[]) =>
  words.map(({ text }) => text.replace(/[\r\n]/g, " ")).join("");

/** The lines after some were cleaned. A key of many lines has become one; what it took stays empty. */
function matched(before: readonly string[], after: readonly string[]): readonly string[] {
  if (after.length === before.length) return after;
  let first = 0;
  while (first < after.length - 1 && after[first] === before[first]) first += 1;
  let last = 0;
  while (last < after.length - first - 1 && after.at(-1 - last) === before.at(-1 - last)) last += 1;
  const changed = after.slice(first, after.length - last).join(" ");
  const taken = Array.from({ length: before.length - first - last - 1 }, () => "");
  return [...before.slice(0, first), changed, ...taken, ...before.slice(before.length - last)];
}

/**
 * Cleans paragraphs as they are read: office programs cut words into pieces, and what belongs together may stand in
 * neighbouring cells.
 */
export function cleanParagraphs(
  paragraphs: readonly (readonly Words[])[],
  clean: (text: string) => string,
): void {
  const before = paragraphs.map(oneLine);
  const after = matched(before, clean(before.join("\n")).split("\n"));
  for (const [index, words] of paragraphs.entries()) {
    const shown = after[index] ?? "";
    if (shown === before[index]) continue;
    const each = words.map(({ text }) => clean(text));
    const isSame = each.join("") === shown;
    const place = words.findIndex(({ text }) => text.trim() !== "");
    for (const [at, one] of words.entries()) {
      one.text = (isSame ? each[at] : at === place && shown) || "";
    }
  }
}
