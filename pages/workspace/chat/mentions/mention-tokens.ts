import { formatMention, isMentionBoundary } from "@zundra/protocol/mentions";
import type { PersonalBot } from "@zundra/protocol/records/assistants";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ReferenceKind } from "../../facts/paths/references.ts";

/** Where a mention stands in a text; `end` is the first place behind it. */
export interface MentionToken {
  start: number;
  end: number;
  token: string;
  kind: ReferenceKind | "assistant";
}

/** Whoever can be addressed by name. */
export type Mates = readonly Pick<PersonalBot, "name" | "slug">[];

type Attachments = readonly ChatAttachment[];

function* occurrences(text: string, token: string): Generator<{ start: number; end: number }> {
  for (let start = text.indexOf(token); start >= 0;) {
    const end = start + token.length;
    if (isMentionBoundary(text, start, end)) yield { start, end };
    start = text.indexOf(token, end);
  }
}

/** The mentions of a text that stand for one of the attachments or assistants, in their order. */
export function findMentionTokens(
  text: string,
  attachments: Attachments = [],
  mates: Mates = [],
): MentionToken[] {
  if (!text.includes("@")) return [];
  const kinds = new Map<string, MentionToken["kind"]>();
  for (const { reference } of attachments) {
    if (reference && /^@./.test(reference.token)) kinds.set(reference.token, reference.kind);
  }
  for (const { name, slug } of mates) {
    for (const word of [name, slug]) if (word) kinds.set(formatMention(word), "assistant");
  }
  const found = [...kinds].flatMap(([token, kind]) =>
    [...occurrences(text, token)].map((place) => ({ ...place, token, kind })),
  );
  found.sort((a, b) => a.start - b.start || b.end - a.end);

  let covered = 0;
  return found.filter(({ start, end }) => {
    const isFree = start >= covered;
    if (isFree) covered = end;
    return isFree;
  });
}

export interface MentionSplit {
  /** What the mentions of the text stand for. */
  inlineByToken: ReadonlyMap<string, ChatAttachment>;
  /** What the text doesn't name. */
  standalone: ChatAttachment[];
}

export function splitMentionAttachments(text: string, attachments: Attachments = []): MentionSplit {
  const mentioned = new Set(findMentionTokens(text, attachments).map(({ token }) => token));
  const inlineByToken = new Map<string, ChatAttachment>();
  const standalone: ChatAttachment[] = [];
  for (const attachment of attachments) {
    const token = attachment.reference?.token ?? "";
    if (!mentioned.has(token)) standalone.push(attachment);
    else if (!inlineByToken.has(token)) inlineByToken.set(token, attachment);
  }
  return { inlineByToken, standalone };
}

/** The text without the mention; of the blanks around it one goes, too. */
export function removeMentionToken(text: string, token: string): string {
  if (!token) return text;
  let rest = "";
  let from = 0;
  for (const { start, end } of occurrences(text, token)) {
    const before = text.slice(from, start);
    const hasBlankAfter = text[end] === " ";
    rest += hasBlankAfter ? before : before.replace(/ $/, "");
    from = hasBlankAfter ? end + 1 : end;
  }
  return rest + text.slice(from);
}
