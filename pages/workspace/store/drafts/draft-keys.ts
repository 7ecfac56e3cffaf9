import type { DraftEntry } from "@zundra/protocol/records/drafts";

type Place = Pick<DraftEntry, "module" | "selected">;

/** Under which key the draft of a chat is saved, or of the next new one. */
export const draftKey = ({ module, selected }: Place): string => `${module}:${selected ?? "new"}`;

let lastSuffix = 0;

/** For a draft of a new chat that has to make room for another one. */
export function separateDraftKey(module: Place["module"]): string {
  lastSuffix += 1;
  return `${module}:new:${Date.now().toString(36)}-${lastSuffix}`;
}

/** For a message on its way, beside the draft that follows it. */
export function pendingDraftKey(place: Place): string {
  lastSuffix += 1;
  return `${draftKey(place)}:pending-${Date.now().toString(36)}-${lastSuffix}`;
}

/** Where a saved draft goes when it is read again: a message on its way must not be taken for a new one. */
export function recoveryStorageKey(entry: DraftEntry): string {
  const { key, pending, clientMessageId } = entry;
  if (clientMessageId) return `${draftKey(entry)}:recovered-send-${clientMessageId}`;
  if (!pending || key.includes(":recovered-")) return key;
  return key.includes(":pending-")
    ? key.replace(":pending-", ":recovered-")
    : `${key}:recovered-legacy`;
}

interface Message {
  draft: string;
  attachments: readonly unknown[];
}

export const hasContent = ({ draft, attachments }: Message): boolean =>
  draft.trim() !== "" || attachments.length > 0;
