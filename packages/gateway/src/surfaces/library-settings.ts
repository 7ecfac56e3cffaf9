import { isRecord } from "@zundra/protocol/values";

/** Adds an entry to the index of a library of settings, and applies it. Fails for a damaged index. */
export function withApplied(text: string, entry: { id: string; name: string }): string {
  const index: unknown = text.trim() === "" ? {} : JSON.parse(text);
  if (!isRecord(index)) throw new SyntaxError("This index is no object.");
  const { entries = [] } = index;
  if (!Array.isArray(entries)) throw new SyntaxError("Its entries are no list.");
  return JSON.stringify({ ...index, appliedId: entry.id, entries: [...entries, entry] }, null, 2);
}

/**
 * Takes an entry out again, whatever else was changed. Only who had none applied can get one of ours, so
 * nothing is applied then. A damaged index stays: the entry that it names is gone all the same.
 */
export function withoutEntry(text: string, id: string): string {
  try {
    const index: unknown = JSON.parse(text);
    if (!isRecord(index) || !text.includes(id)) return text;
    const { appliedId, entries, ...rest } = index;
    const others = Array.isArray(entries) ? entries.filter((one) => one?.id !== id) : [];
    const kept = {
      ...rest,
      ...(appliedId !== id && { appliedId }),
      ...(others.length > 0 && { entries: others }),
    };
    return JSON.stringify(kept, null, 2);
  } catch {
    return text;
  }
}
