import type { DraftEntry, DraftSnapshot } from "@zundra/protocol/records/drafts";
import { draftKey, hasContent, recoveryStorageKey } from "../drafts/draft-keys.ts";
import { type ComposerSession, emptyComposer } from "./composer-session.ts";

/** The composer of a saved draft. */
export function restoredSession({ key, ...entry }: DraftEntry): ComposerSession {
  const storageKey = recoveryStorageKey({ key, ...entry });
  return {
    ...emptyComposer,
    ...entry,
    originalStorageKey: key,
    ...(storageKey !== draftKey(entry) && { storageKey }),
  };
}

/**
 * Which draft the page shows at first: the one that it showed last, or the message on its way that is all
 * that was written there.
 */
export function draftToRestore({ currentKey, entries }: DraftSnapshot): string | undefined {
  const current = entries.find(({ key }) => key === currentKey);
  if (!current) return undefined;
  if (hasContent(current)) return recoveryStorageKey(current);
  const sent = entries.filter((entry) => isSentFrom(current, entry));
  return recoveryStorageKey(sent.length === 1 && sent[0] ? sent[0] : current);
}

function isSentFrom(current: DraftEntry, entry: DraftEntry): boolean {
  const { pending, clientMessageId, submissionChatId, key, module, projectId } = entry;
  if (!pending || !clientMessageId || !key.startsWith(`${draftKey(entry)}:pending-`)) return false;
  if (current.selected !== null) return submissionChatId === current.selected;
  return entry.selected === null && module === current.module && projectId === current.projectId;
}
