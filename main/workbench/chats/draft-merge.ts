import { randomUUID } from "node:crypto";
import type { DraftEntry, DraftSnapshot } from "@zundra/protocol/records/drafts";

/**
 * Keeps attachments that were added to a window's drafts while it was saving them: only what the window has
 * seen can be missing because the user removed it.
 */
export function mergeDrafts(
  previous: DraftSnapshot | undefined,
  next: DraftSnapshot,
): DraftSnapshot {
  const seen = new Set(next.knownAttachmentIds);
  const overlooked = (entry: DraftEntry) => entry.attachments.filter(({ id }) => !seen.has(id));
  const unclaimed = new Set(previous?.entries);
  const entries = next.entries.map((entry) => {
    const earlier = previous?.entries.find((candidate) => isSameDraft(candidate, entry));
    if (!earlier) return entry;
    unclaimed.delete(earlier);
    const attachments = uniqueById([...overlooked(earlier), ...entry.attachments]);
    return { ...entry, attachments };
  });
  const keys = new Set(entries.map(({ key }) => key));
  const recovered = [...unclaimed]
    .filter((entry) => overlooked(entry).length > 0)
    .map((entry) => (keys.has(entry.key) ? { ...entry, key: recoveredKey(entry) } : entry));
  return { ...next, entries: [...entries, ...recovered] };
}

/** Each once: at the place of the first and with the content of the last. */
export function uniqueById<Item extends { id: string }>(items: readonly Item[]): Item[] {
  return [...new Map(items.map((item) => [item.id, item])).values()];
}

function isSameDraft(a: DraftEntry, b: DraftEntry): boolean {
  const hasChat = b.selected !== null || b.stagedChatId !== null;
  const isSameChat = a.selected === b.selected && a.stagedChatId === b.stagedChatId;
  return isSameChat && (hasChat || a.key === b.key);
}

function recoveredKey({ module, selected }: DraftEntry): string {
  return `${module}:${selected ?? "new"}:recovered-${randomUUID()}`;
}
