import { isMentionBoundary, textMentions } from "@zundra/protocol/mentions";
import type { ChatAttachment, ContextReference } from "@zundra/protocol/records/attachment";

/** These stay whatever becomes of their mention in the text. */
export const isChatIndependent = ({ kind }: ContextReference): boolean =>
  kind === "conversation" || kind === "project" || kind === "device";

/** The attachments of a text: whoever deletes a mention no longer wants what it stood for. */
export const attachmentsOf = (
  draft: string,
  attachments: readonly ChatAttachment[],
): readonly ChatAttachment[] => {
  const kept = attachments.filter(
    ({ reference }) =>
      !reference || isChatIndependent(reference) || textMentions(draft, reference.token),
  );
  return kept.length === attachments.length ? attachments : kept;
};

/** The text without the mention; words that only begin like it stay whole. */
export function withoutMention(draft: string, token: string): string {
  let start = draft.indexOf(token);
  while (start >= 0 && !isMentionBoundary(draft, start, start + token.length)) {
    start = draft.indexOf(token, start + token.length);
  }
  return start < 0 ? draft : draft.slice(0, start) + draft.slice(start + token.length);
}

/** Whether two attachments stand for the same mention, one perhaps until the other is found. */
export function isSameReference(one: ChatAttachment, other: ChatAttachment): boolean {
  const [a, b] = [one.reference, other.reference];
  if (!a || !b) return false;
  const isSameSource = a.kind === b.kind && a.sourceId !== undefined && a.sourceId === b.sourceId;
  return a.token === b.token || (isChatIndependent(a) && isSameSource);
}

/** The attachment takes the place of whatever stood for the same mention. */
export function withReference(
  attachments: readonly ChatAttachment[],
  attachment: ChatAttachment,
): ChatAttachment[] {
  const place = attachments.findIndex((other) => isSameReference(other, attachment));
  const others = attachments.filter((other) => !isSameReference(other, attachment));
  return others.toSpliced(place < 0 ? others.length : place, 0, attachment);
}

/** The mention is still in the message, and so is what stands for it. */
export function isWanted(
  { draft, attachments }: { draft: string; attachments: readonly ChatAttachment[] },
  { reference, ...attachment }: ChatAttachment,
): boolean {
  if (!reference) return false;
  const isMentioned = isChatIndependent(reference) || draft.includes(reference.token);
  return (
    isMentioned && attachments.some((other) => isSameReference(other, { ...attachment, reference }))
  );
}
