import type { MediaEmbed } from "@zundra/protocol/media-embeds";
import { childTokens } from "../../facts/markdown/tokens.ts";
import type { LinkToken, MarkdownToken } from "../../facts/markdown/tokens.ts";
import { linkKindOf } from "../links/link-kinds.ts";

/** A moment of a film or song, as a text names it. */
export interface MediaTimestamp {
  /** In seconds. */
  start: number;
  end?: number;
  /** As they were written. */
  from: string;
  to?: string;
}

export interface TimestampTarget extends MediaTimestamp {
  embed: MediaEmbed;
}

const clock = String.raw`\d{1,3}(?::\d{1,3})?:[0-5]\d`;
const timestamp = new RegExp(`^(${clock})(?: *[-–—~～至] *(${clock}))?$`);

function secondsOf(text: string): number | undefined {
  const fields = text.split(":").map(Number);
  if (fields.length === 3 && (fields[1] ?? 0) >= 60) return undefined;
  return fields.reduce((seconds, field) => seconds * 60 + field, 0);
}

/** "3:20" or "1:05 – 2:10"; nothing for other texts. */
export function parseMediaTimestamp(text: string): MediaTimestamp | undefined {
  const [, from, to] = timestamp.exec(text.trim()) ?? [];
  const start = from && secondsOf(from);
  if (!from || typeof start !== "number") return undefined;
  if (!to) return { start, from };
  const end = secondsOf(to);
  return end !== undefined && end > start ? { start, end, from, to } : undefined;
}

const seekable = new Set(["youtube", "youtube_music", "bilibili", "vimeo", "dailymotion"]);
const canSeek = (embed: MediaEmbed | undefined) =>
  embed !== undefined && seekable.has(embed.platform);

/** The player that a text speaks of, with the depth of the heading under which it was named. */
interface Scope {
  embed: MediaEmbed;
  depth: number;
}

/** What a text before leaves to the next one. */
export interface TimestampState {
  scope?: Scope | undefined;
  depth: number;
}

export type TimestampTargets = Map<MarkdownToken, TimestampTarget>;

const childrenOf = (token: MarkdownToken): readonly MarkdownToken[] =>
  "tokens" in token && token.tokens ? childTokens(token.tokens) : [];

function linksIn(tokens: readonly MarkdownToken[]): LinkToken[] {
  return tokens.flatMap((token) => {
    if (token.type === "link") return [token];
    return token.type === "code" || token.type === "html" ? [] : linksIn(childrenOf(token));
  });
}

/** One player takes the word, if it can be moved; two leave it to nobody. */
function scopeAfter(tokens: readonly MarkdownToken[], { scope, depth }: TimestampState) {
  const embeds = new Map(
    linksIn(tokens).flatMap((link) => {
      const { embed } = linkKindOf(link);
      return embed ? [[embed.key, embed] as const] : [];
    }),
  );
  if (embeds.size === 0) return scope;
  const [embed] = embeds.values();
  return embeds.size === 1 && embed && canSeek(embed) ? { embed, depth } : undefined;
}

/** Finds the timestamps in `tokens` that a player above them can show; gives what follows from them. */
export function findTimestamps(
  tokens: readonly MarkdownToken[],
  before: TimestampState,
  targets: TimestampTargets,
): TimestampState {
  const state = { ...before };
  for (const token of tokens) {
    if (token.type === "code" || token.type === "html") continue;
    if (token.type === "heading") {
      state.depth = token.depth;
      const { scope } = state;
      if (scope && (scope.depth === 0 || token.depth <= scope.depth)) state.scope = undefined;
    }
    if (token.type === "list") {
      for (const item of token.items) {
        const after = findTimestamps(childTokens(item.tokens), state, targets);
        if (!token.ordered) state.scope = after.scope;
      }
    } else if (token.type === "table") {
      for (const row of [token.header, ...token.rows]) {
        const cells = row.map((cell) => childTokens(cell.tokens));
        const scope = scopeAfter(cells.flat(), { depth: state.depth });
        for (const cell of cells) findTimestamps(cell, { scope, depth: state.depth }, targets);
      }
    } else {
      findInToken(token, state, targets);
    }
  }
  return state;
}

function findInToken(token: MarkdownToken, state: TimestampState, targets: TimestampTargets): void {
  const children = childrenOf(token);
  const isText = token.type === "paragraph" || token.type === "heading" || token.type === "text";
  if (isText && children.length > 0) state.scope = scopeAfter(children, state);

  if (token.type === "codespan" || token.type === "link") {
    const found = parseMediaTimestamp(token.text);
    const embed = token.type === "link" ? linkKindOf(token).embed : state.scope?.embed;
    if (found && embed && canSeek(embed)) {
      targets.set(token, { ...found, embed });
      return;
    }
  }
  if (token.type !== "link") findTimestamps(children, state, targets);
}
