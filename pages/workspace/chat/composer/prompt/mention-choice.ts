import { formatMention, parseLineQuery, parseMentionAtCaret } from "@zundra/protocol/mentions";
import type { ContextReference } from "@zundra/protocol/records/attachment";
import type { ContextCandidate } from "@zundra/protocol/records/files";
import type { MentionItem } from "../../mentions/mention-items.ts";

/** A mention that is being typed, and where it stands in the draft. */
export interface TypedMention {
  query: string;
  start: number;
  end: number;
}

/** No mention is longer; only so much of a long draft is looked at. */
const longestMention = 1000;

export function typedMention(draft: string, caret: number): TypedMention | undefined {
  const from = Math.max(0, caret - longestMention);
  const mention = parseMentionAtCaret(draft.slice(from, caret));
  return mention ? { query: mention.query, start: from + mention.start, end: caret } : undefined;
}

/** What takes the place of the typed mention, and what it stands for. */
export interface MentionChoice {
  text: string;
  attach?: { candidate: ContextCandidate; reference: ContextReference };
}

const withoutSlash = (label: string) => label.replace(/\/$/, "");

/** A folder whose contents are to be shown next. */
export function browsed({ label }: MentionItem): string {
  const path = `${withoutSlash(label)}/`;
  return path.includes(" ") ? `@"${path}` : `@${path}`;
}

/** These are handed over beside the text, which doesn't name them. */
const isSilent = (kind: MentionItem["kind"]) =>
  kind === "conversation" || kind === "project" || kind === "device";

function labelOf({ kind, label, id }: MentionItem, lines: string): string {
  if (isSilent(kind) || kind === "assistant") return label;
  if (kind === "file" || kind === "folder") return withoutSlash(label) + lines;
  return kind === "agent" ? `agent:${label}#${id.slice(0, 8)}` : `${kind}:${label}`;
}

/** What choosing an item writes for the mention that was typed. */
export function mentionChoice(item: MentionItem, query: string): MentionChoice {
  const { kind, id, path, detail } = item;
  if (kind === "attach-action") return { text: "" };
  const { startLine, endLine } = parseLineQuery(query);
  const range = startLine && endLine ? { startLine, endLine } : undefined;
  const lines = range ? `#L${startLine}${endLine === startLine ? "" : `-L${endLine}`}` : "";
  const token = formatMention(labelOf(item, lines));
  if (kind === "agent" || kind === "assistant") return { text: `${token} ` };
  const candidate = {
    id,
    kind,
    label: item.label,
    ...(path && { path }),
    ...(detail && { detail }),
  };
  const reference: ContextReference = {
    kind,
    token,
    ...(isSilent(kind) && { sourceId: id }),
    ...(kind === "file" && range),
  };
  return { text: isSilent(kind) ? "" : `${token} `, attach: { candidate, reference } };
}
