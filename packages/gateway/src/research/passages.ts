/** Words that say nothing about what somebody looks for. */
const common = new Set(
  "a an and are as at be by do for from how in is it its of on or that the this to was what when where which who with".split(
    " ",
  ),
);

const wordsIn = (text: string): string[] =>
  (text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).filter((word) => !common.has(word));

/**
 * The parts of a long text that have most to do with `focus`, in their order, up to `length` characters. The beginning
 * is always there, since it says what the text is.
 */
export function passagesFor(text: string, focus: string, length: number): string {
  if (text.length <= length) return text;
  const wanted = [...new Set(wordsIn(focus))];
  const paragraphs = text.split(/\n{2,}/).flatMap((part) => cut(part, 2_000));
  const counts = paragraphs.map((part) => {
    const words = new Set(wordsIn(part));
    return wanted.filter((word) => words.has(word));
  });
  // A word that stands everywhere tells nothing apart.
  const weight = new Map(
    wanted.map((word) => {
      const uses = counts.filter((found) => found.includes(word)).length;
      return [word, Math.log(1 + paragraphs.length / Math.max(1, uses))];
    }),
  );
  const scored = paragraphs.map((part, index) => ({
    index,
    part,
    score:
      (counts[index] ?? []).reduce((sum, word) => sum + (weight.get(word) ?? 0), 0) +
      (index < 3 ? 1_000 : 0),
  }));
  const chosen: typeof scored = [];
  let rest = length;
  for (const entry of scored.toSorted((a, b) => b.score - a.score || a.index - b.index)) {
    if (entry.part.length + 2 > rest) continue;
    chosen.push(entry);
    rest -= entry.part.length + 2;
  }
  const inOrder = chosen.toSorted((a, b) => a.index - b.index);
  return inOrder
    .map(({ index, part }, place) => {
      const isAfterGap = place > 0 && inOrder[place - 1]?.index !== index - 1;
      return isAfterGap ? `[…]\n\n${part}` : part;
    })
    .join("\n\n");
}

/** Between lines, where it has any. */
const cut = (text: string, length: number): string[] =>
  text.length <= length
    ? [text]
    : (text.match(new RegExp(`[^]{1,${length}}(?=\n|$)|[^]{1,${length}}`, "gu")) ?? []);
