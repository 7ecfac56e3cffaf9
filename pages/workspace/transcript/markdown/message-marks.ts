import type { ReactNode } from "react";
import type { SourceRedirects } from "../../kit/sources/source-redirects.ts";
import { linkKindOf } from "../links/link-kinds.ts";
import { factsOf } from "./block-facts.ts";
import { citationGroupsOf, citationKeyOf, isSourceLink } from "./citations.ts";
import { numberFootnotes } from "./footnotes.ts";
import type { Footnote, FootnoteSet } from "./footnotes.ts";
import { findTimestamps } from "./timestamps.ts";
import type { TimestampState, TimestampTarget, TimestampTargets } from "./timestamps.ts";
import type {
  FootnoteRefToken,
  ImageToken,
  LinkToken,
  ListItem,
  MarkdownToken,
  TableCell,
} from "./tokens.ts";

/** What stands in for a piece of an answer, or follows it. */
export interface MediaBlock {
  hide?: boolean;
  after?: ReactNode;
}

/** An answer that was read for its media already. */
export interface AnswerMedia {
  tokens: readonly MarkdownToken[];
  blocks: ReadonlyMap<MarkdownToken | ListItem | TableCell, MediaBlock>;
  /** Pictures that are shown elsewhere. */
  movedImages: ReadonlySet<ImageToken | LinkToken>;
}

/** What a block must know of the message around it. It stays the same object while nothing changed. */
export interface BlockMarks {
  /** Links in whose place the player stands. */
  embeds: ReadonlySet<LinkToken>;
  timestamps: ReadonlyMap<MarkdownToken, TimestampTarget>;
  citations: ReadonlyMap<LinkToken, number>;
  footnotes: ReadonlyMap<FootnoteRefToken, { item: Footnote; occurrence: number }>;
  media: ReadonlyMap<MarkdownToken | ListItem | TableCell, MediaBlock>;
  movedImages: ReadonlySet<ImageToken | LinkToken>;
}

export const noMarks: BlockMarks = {
  embeds: new Set(),
  timestamps: new Map(),
  citations: new Map(),
  footnotes: new Map(),
  media: new Map(),
  movedImages: new Set(),
};

export interface MarkOptions {
  media?: AnswerMedia | undefined;
  linksOnly?: boolean | undefined;
  friendlyTools?: boolean | undefined;
  redirects: SourceRedirects;
}

export interface MarkedMessage {
  marks: readonly BlockMarks[];
  footnotes: FootnoteSet | undefined;
}

/** Goes through the blocks of a message and tells each its own few of what all of them share. */
export class MessageMarker {
  /** What each block was told last. */
  readonly #known = new WeakMap<MarkdownToken, { values: readonly unknown[]; marks: BlockMarks }>();

  mark(tokens: readonly MarkdownToken[], options: MarkOptions): MarkedMessage {
    const { media, linksOnly, friendlyTools } = options;
    const footnotes = friendlyTools ? undefined : numberFootnotes(tokens.map(factsOf));
    const seenEmbeds = new Set<string>();
    const numbers = new Map<string, number>();
    let timestamps: TimestampState = { depth: 0 };
    const hasEmbeds = !friendlyTools && (media !== undefined || !linksOnly);

    const marks = tokens.map((token) => {
      const { links, places, citedRuns, references } = factsOf(token);
      const targets: TimestampTargets = new Map();
      if (hasEmbeds) timestamps = timestampsAfter(token, timestamps, targets);
      const isQuiet = links.length === 0 && references.length === 0 && targets.size === 0;
      if (isQuiet && !media?.blocks.has(token)) return noMarks;

      const embeds = media || linksOnly ? noMarks.embeds : newEmbeds(links, seenEmbeds);
      const marked: BlockMarks = {
        embeds,
        timestamps: targets,
        citations: friendlyTools
          ? noMarks.citations
          : numberCitations(citedRuns, { numbers, embeds, targets, ...options }),
        footnotes: pick(footnotes?.refOccurrences, references),
        media: pick(media?.blocks, [token, ...places, ...links]),
        movedImages: new Set(links.filter((link) => media?.movedImages.has(link))),
      };
      return this.#keep(token, marked);
    });
    return { marks, footnotes };
  }

  /** The marks that the block has, if they say the same. */
  #keep(token: MarkdownToken, marks: BlockMarks): BlockMarks {
    const { embeds, timestamps, citations, footnotes, media, movedImages } = marks;
    const values = [
      ...embeds,
      ...[...timestamps.values()].map(({ embed }) => embed.key),
      ...citations.values(),
      ...[...footnotes.values()].flatMap(({ item, occurrence }) => [item.number, occurrence]),
      ...[...media].flatMap(([key, { hide, after }]) => [key, hide, after]),
      ...movedImages,
    ];
    const known = this.#known.get(token);
    const isSame =
      known?.values.length === values.length &&
      known.values.every((value, index) => value === values[index]);
    if (isSame) return known.marks;
    this.#known.set(token, { values, marks });
    return marks;
  }
}

function pick<Key, Value>(all: ReadonlyMap<Key, Value> | undefined, keys: readonly Key[]) {
  const found = new Map<Key, Value>();
  for (const key of keys) {
    const value = all?.get(key);
    if (value !== undefined) found.set(key, value);
  }
  return found;
}

/** A block without a film leaves everything as it is, unless one above speaks of moments in it. */
function timestampsAfter(
  token: MarkdownToken,
  before: TimestampState,
  targets: TimestampTargets,
): TimestampState {
  if (token.type === "space") return before;
  const isFilm = factsOf(token).links.some(
    (link) => link.type === "link" && linkKindOf(link).embed,
  );
  if (!before.scope && !isFilm) {
    return token.type === "heading" ? { depth: token.depth } : before;
  }
  return findTimestamps([token], before, targets);
}

/** Of several links to one film the first becomes its player. */
function newEmbeds(links: readonly (LinkToken | ImageToken)[], seen: Set<string>): Set<LinkToken> {
  const embeds = new Set<LinkToken>();
  for (const link of links) {
    const key = link.type === "link" ? linkKindOf(link).embed?.key : undefined;
    if (link.type !== "link" || key === undefined || seen.has(key)) continue;
    seen.add(key);
    embeds.add(link);
  }
  return embeds;
}

interface Numbering extends MarkOptions {
  /** The numbers given so far, by source. */
  numbers: Map<string, number>;
  embeds: ReadonlySet<LinkToken>;
  targets: TimestampTargets;
}

function numberCitations(
  runs: readonly (readonly MarkdownToken[])[],
  { numbers, embeds, targets, media, redirects }: Numbering,
): Map<LinkToken, number> {
  const isCitation = (link: LinkToken) =>
    isSourceLink(link) && !embeds.has(link) && !targets.has(link) && !media?.blocks.has(link);
  const citations = new Map<LinkToken, number>();
  for (const { links } of runs.flatMap((run) => citationGroupsOf(run, isCitation))) {
    for (const link of links) {
      const key = citationKeyOf(link, redirects);
      const number = numbers.get(key) ?? numbers.size + 1;
      numbers.set(key, number);
      citations.set(link, number);
    }
  }
  return citations;
}
