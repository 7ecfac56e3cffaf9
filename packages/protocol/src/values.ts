/** Whether `value` is an object with named fields: neither null nor a list. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** A text without the blanks around it, and "" for everything that is no text. */
export function trimmedText(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}

let characters: Intl.Segmenter | undefined;
/** No emoji is longer, in UTF-16 code units. */
const longestCharacter = 64;

/** The beginning of `text`, at most `length` code units long, without part of a letter or emoji at the end. */
export function textStart(text: string, length: number): string {
  if (text.length <= length) return text;
  characters ??= new Intl.Segmenter();
  const start = Math.max(0, length - longestCharacter);
  const aroundEnd = characters.segment(text.slice(start, length + longestCharacter));
  return text.slice(0, start + (aroundEnd.containing(length - start)?.index ?? 0));
}

/** "" for what is no text. */
export function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** The records of a list; whatever else it holds, or the value is, counts as nothing. */
export const recordsIn = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isRecord) : [];

/** The first text that isn't blank, without the blanks around it; "" where there is none. */
export function firstText(values: Iterable<unknown>): string {
  for (const value of values) {
    const text = trimmedText(value);
    if (text) return text;
  }
  return "";
}
