import type { ReactNode } from "react";
import type { SourceRedirects } from "../../facts/links/source-redirects.ts";
import type {
  FootnoteRefToken,
  ImageToken,
  LinkToken,
  ListItem,
  MarkdownToken,
  TableCell,
} from "../../facts/markdown/tokens.ts";
import { linkKindOf } from "../links/link-kinds.ts";
import { factsOf } from "./block-facts.ts";
import { citationGroupsOf, citationKeyOf, isSourceLink } from "./citations.ts";
import { numberFootnotes } from "./footnotes.ts";
import type { Footnote, FootnoteSet } from "./footnotes.ts";
import { findTimestamps } from "./timestamps.ts";
import type { TimestampState, TimestampTarget, TimestampTargets } from "./timestamps.ts";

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

/** What has been given away before a block. */
interface Step {
  sources: number;
  films: number;
  timestamps: TimestampState;
}

const isSameMedia = (one: AnswerMedia | undefined, other: AnswerMedia | undefined): boolean => {
  if (one === other) return true;
  const [before, after] = [one, other].map((media) => [
    ...(media?.movedImages ?? []),
    ...[...(media?.blocks ?? [])].flatMap(([key, block]) => [key, block.hide, block.after]),
  ]);
  return before?.every((value, index) => value === after?.[index]) ?? true;
};

/**
 * Goes through the blocks of a message and tells each its own few of what all of them share. While
 * the message grows it goes on from where something has changed.
 */
export class MessageMarker {
  #tokens: readonly MarkdownToken[] = [];
  #marks: readonly BlockMarks[] = [];
  #steps: Step[] = [];
  #options: MarkOptions | undefined;
  readonly #sources = new Numbers();
  readonly #films = new Numbers();
  #footnotes: FootnoteSet | undefined;
  /** What each block was told last. */
  readonly #known = new WeakMap<MarkdownToken, { values: readonly unknown[]; marks: BlockMarks }>();

  mark(tokens: readonly MarkdownToken[], options: MarkOptions): MarkedMessage {
    const hadFootnotes = this.#footnotes !== undefined;
    const noted = options.friendlyTools ? [] : tokens.filter((token) => factsOf(token).isNoted);
    this.#footnotes = noted.length > 0 ? numberFootnotes(noted.map(factsOf)) : undefined;

    const isFresh = hadFootnotes || this.#footnotes || !this.#isLike(options);
    const kept = isFresh ? 0 : sharedLength(this.#tokens, tokens);
    const start = this.#steps[kept] ?? { sources: 0, films: 0, timestamps: { depth: 0 } };
    this.#sources.shorten(start.sources);
    this.#films.shorten(start.films);
    this.#steps = this.#steps.slice(0, kept);
    this.#options = options;

    let { timestamps } = start;
    const marks = this.#marks.slice(0, kept);
    for (const token of tokens.slice(kept)) {
      this.#steps.push({ sources: this.#sources.size, films: this.#films.size, timestamps });
      const targets: TimestampTargets = new Map();
      if (hasPlayers(options)) timestamps = timestampsAfter(token, timestamps, targets);
      marks.push(this.#markBlock(token, targets, options));
    }
    this.#steps.push({ sources: this.#sources.size, films: this.#films.size, timestamps });
    this.#tokens = tokens;
    this.#marks = marks;
    return { marks, footnotes: this.#footnotes };
  }

  #isLike({ media, ...others }: MarkOptions): boolean {
    const before = this.#options;
    return (
      before !== undefined &&
      before.linksOnly === others.linksOnly &&
      before.friendlyTools === others.friendlyTools &&
      before.redirects === others.redirects &&
      Boolean(before.media) === Boolean(media) &&
      isSameMedia(before.media, media)
    );
  }

  #markBlock(token: MarkdownToken, targets: TimestampTargets, options: MarkOptions): BlockMarks {
    const { media, linksOnly, friendlyTools } = options;
    const { films, links, places, citedRuns, references, isNoted } = factsOf(token);
    const isMarked = films.length + citedRuns.length + targets.size > 0 || isNoted;
    const mayHoldMedia = media && (links.length > 0 || media.blocks.has(token));
    if (!isMarked && !mayHoldMedia) return noMarks;

    const isPlayer = (film: LinkToken) => this.#films.add(linkKindOf(film).embed?.key ?? "").isNew;
    const embeds = media || linksOnly ? noMarks.embeds : new Set(films.filter(isPlayer));
    const isCitation = (link: LinkToken) =>
      isSourceLink(link) && !embeds.has(link) && !targets.has(link) && !media?.blocks.has(link);
    const cited = friendlyTools
      ? []
      : citedRuns.flatMap((run) =>
          citationGroupsOf(run, isCitation).flatMap((group) => group.links),
        );
    return this.#keep(token, {
      embeds,
      timestamps: targets,
      citations: new Map(
        cited.map((link) => [
          link,
          this.#sources.add(citationKeyOf(link, options.redirects)).number,
        ]),
      ),
      footnotes: pick(this.#footnotes?.refOccurrences, references),
      media: pick(media?.blocks, [token, ...places, ...links]),
      movedImages: new Set(links.filter((link) => media?.movedImages.has(link))),
    });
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

const hasPlayers = ({ media, linksOnly, friendlyTools }: MarkOptions) =>
  !friendlyTools && (media !== undefined || !linksOnly);

const sharedLength = (one: readonly unknown[], other: readonly unknown[]): number => {
  const different = one.findIndex((value, index) => value !== other[index]);
  return different < 0 ? Math.min(one.length, other.length) : different;
};

/** Numbers things in the order in which they come, and can forget the last ones. */
class Numbers {
  readonly #keys: string[] = [];
  readonly #numbers = new Map<string, number>();

  get size(): number {
    return this.#keys.length;
  }

  add(key: string): { number: number; isNew: boolean } {
    const known = this.#numbers.get(key);
    if (known !== undefined) return { number: known, isNew: false };
    const number = this.#keys.push(key);
    this.#numbers.set(key, number);
    return { number, isNew: true };
  }

  shorten(length: number): void {
    for (const key of this.#keys.splice(length)) this.#numbers.delete(key);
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
