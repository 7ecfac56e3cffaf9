import type { ReactNode } from "react";
import { factsOf } from "../../../content/markdown/block-facts.ts";
import type { AnswerMedia, MediaBlock } from "../../../content/markdown/markdown.tsx";
import { parseMarkdown } from "../../../facts/markdown/parse-markdown.ts";
import { childTokens } from "../../../facts/markdown/tokens.ts";
import type { ImageToken, LinkToken, MarkdownToken } from "../../../facts/markdown/tokens.ts";
import { walkTokens } from "../../../facts/markdown/walk-tokens.ts";

export type MediaKind =
  "place" | "searchImage" | "generatedImage" | "image" | "output" | "localMedia" | "playback";

/** What a link or picture of an answer stands for, when that can be shown. */
export interface MediaReference {
  kind: MediaKind;
  /** Names of the thing: what has one in common with another is the same. */
  keys: readonly string[];
}

type MediaToken = LinkToken | ImageToken;
type Anchor = Parameters<AnswerMedia["blocks"]["get"]>[0];

export type ResolveMedia<Reference> = (token: MediaToken) => Reference | undefined;
/** Draws things of one kind that stand together. */
export type DrawMedia<Reference> = (references: readonly Reference[]) => ReactNode;

/** These are shown side by side, and not where their name stands. */
const visual = new Set<MediaKind>(["place", "searchImage", "generatedImage", "image"]);

interface Found<Reference> {
  token: MediaToken;
  reference: Reference;
  /** Where a player belongs: below the cell or the list item that names it. */
  place: Anchor;
}

interface BlockMedia<Reference> {
  found: readonly Found<Reference>[];
  /** Set for a paragraph that holds nothing but things of one kind that are shown side by side. */
  onlyKind: MediaKind | undefined;
  /** It holds nothing but pictures that are shown elsewhere. */
  isMoved: boolean;
}

const noMedia: BlockMedia<never> = { found: [], onlyKind: undefined, isMoved: false };

const isBlank = (token: MarkdownToken) =>
  token.type === "br" || (token.type === "text" && token.text.trim() === "");

const isOfLinks = (token: MarkdownToken) =>
  token.type === "paragraph" &&
  childTokens(token.tokens).every(
    (child) => child.type === "link" || child.type === "image" || isBlank(child),
  );

function readBlock<Reference extends MediaReference>(
  token: MarkdownToken,
  resolve: ResolveMedia<Reference>,
): BlockMedia<Reference> {
  const found: Found<Reference>[] = [];
  let isWhole = true;
  walkTokens([token], (link, { cell, listItem }) => {
    const reference = resolve(link);
    if (reference) found.push({ token: link, reference, place: cell ?? listItem ?? token });
    else isWhole = false;
  });
  if (found.length === 0) return noMedia;
  const isOnly = isWhole && isOfLinks(token);
  const kinds = new Set(found.map(({ reference }) => reference.kind));
  const [kind] = kinds;
  return {
    found,
    onlyKind: isOnly && kinds.size === 1 && kind && visual.has(kind) ? kind : undefined,
    isMoved: isOnly && found.every((entry) => entry.token.type === "image"),
  };
}

/** What is in a block, by who was asked; settled blocks of a growing answer are read once. */
const known = new WeakMap<object, WeakMap<MarkdownToken, BlockMedia<MediaReference>>>();

function blockMedia<Reference extends MediaReference>(
  token: MarkdownToken,
  resolve: ResolveMedia<Reference>,
): BlockMedia<Reference> {
  if (factsOf(token).links.length === 0) return noMedia;
  const blocks = known.get(resolve) ?? new WeakMap<MarkdownToken, BlockMedia<MediaReference>>();
  known.set(resolve, blocks);
  const media =
    (blocks.get(token) as BlockMedia<Reference> | undefined) ?? readBlock(token, resolve);
  blocks.set(token, media);
  return media;
}

/** What was drawn, by who knows the things and by which they are: what stands isn't drawn again. */
const drawn = new WeakMap<object, Map<string, ReactNode>>();

function drawOnce<Reference extends MediaReference>(
  references: readonly Reference[],
  resolve: ResolveMedia<Reference>,
  draw: DrawMedia<Reference>,
): ReactNode {
  const nodes = drawn.get(resolve) ?? new Map<string, ReactNode>();
  drawn.set(resolve, nodes);
  const key = JSON.stringify(references.map(({ kind, keys }) => [kind, keys]));
  const node = nodes.get(key) ?? draw(references);
  nodes.set(key, node);
  return node;
}

/**
 * Finds what an answer names that can be shown, and where that belongs: each thing once in a turn,
 * below where it is named first. `resolve` stays the same function until what it knows has changed;
 * then a growing answer costs no more the longer it is.
 */
export function mediaEntriesOfMarkdown<Reference extends MediaReference>(
  text: string,
  resolve: ResolveMedia<Reference>,
  seen: Set<string>,
  draw: DrawMedia<Reference>,
  streaming = false,
): AnswerMedia {
  const tokens = parseMarkdown(text, streaming);
  const blocks = new Map<Anchor, MediaBlock>();
  const movedImages = new Set<MediaToken>();
  const groups = new Map<Anchor, Reference[]>();
  let run: { kind: MediaKind; anchor: MarkdownToken; references: Reference[] } | undefined;

  const place = (anchor: Anchor, references: readonly Reference[]) => {
    if (references.length > 0) groups.set(anchor, [...(groups.get(anchor) ?? []), ...references]);
  };
  const closeRun = () => {
    if (run) place(run.anchor, run.references);
    run = undefined;
  };
  const isNew = ({ reference }: Found<Reference>) => {
    const isKnown = reference.keys.some((key) => seen.has(key));
    for (const key of reference.keys) seen.add(key);
    return !isKnown;
  };

  for (const token of tokens) {
    if (token.type === "space" || token.type === "def") continue;
    const { found, onlyKind, isMoved } = blockMedia(token, resolve);
    for (const entry of found) if (entry.token.type === "image") movedImages.add(entry.token);
    if (isMoved) blocks.set(token, { hide: true });
    const pending = found.filter(isNew);
    if (onlyKind) {
      if (run?.kind !== onlyKind) closeRun();
      const references = [...(run?.references ?? []), ...pending.map((entry) => entry.reference)];
      run = { kind: onlyKind, anchor: token, references };
      continue;
    }
    closeRun();
    for (const entry of pending) {
      place(visual.has(entry.reference.kind) ? token : entry.place, [entry.reference]);
    }
  }
  closeRun();
  for (const [anchor, references] of groups) {
    blocks.set(anchor, { ...blocks.get(anchor), after: drawOnce(references, resolve, draw) });
  }
  return { tokens, blocks, movedImages };
}
