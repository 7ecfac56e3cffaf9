import { randomUUID } from "node:crypto";
import type { DraftEntry, DraftSnapshot } from "@zundra/protocol/records/drafts";
import { uniqueById } from "../unique-by-id.ts";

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
  const keys = new Set(next.entries.map(({ key }) => key));
  const unclaimed = new Set(previous?.entries);
  const entries = next.entries.map((entry) => {
    const candidates = previous?.entries.filter((other) => isSameDraft(other, entry)) ?? [];
    // A chat has a second draft while one is being sent; each keeps its own attachments.
    const earlier =
      candidates.find(({ key }) => key === entry.key) ??
      candidates.find(({ key }) => !keys.has(key));
    if (!earlier) return entry;
    unclaimed.delete(earlier);
    const attachments = uniqueById([...overlooked(earlier), ...entry.attachments]);
    return { ...entry, attachments };
  });
  const recovered = [...unclaimed]
    .filter((entry) => overlooked(entry).length > 0)
    .map((entry) => (keys.has(entry.key) ? { ...entry, key: recoveredKey(entry) } : entry));
  return { ...next, entries: [...entries, ...recovered] };
}

function isSameDraft(a: DraftEntry, b: DraftEntry): boolean {
  const hasChat = b.selected !== null || b.stagedChatId !== null;
  const isSameChat = a.selected === b.selected && a.stagedChatId === b.stagedChatId;
  return isSameChat && (hasChat || a.key === b.key);
}

function recoveredKey({ module, selected }: DraftEntry): string {
  return `${module}:${selected ?? "new"}:recovered-${randomUUID()}`;
}
