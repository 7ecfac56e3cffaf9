import { childTokens } from "../../facts/markdown/tokens.ts";
import type {
  FootnoteDefToken,
  FootnoteRefToken,
  ImageToken,
  LinkToken,
  ListItem,
  MarkdownToken,
  TableCell,
} from "../../facts/markdown/tokens.ts";
import { walkTokens } from "../../facts/markdown/walk-tokens.ts";
import { linkKindOf } from "../links/link-kinds.ts";
import { citationGroupsOf, isSourceLink } from "./citations.ts";
import { footnotesIn } from "./footnotes.ts";

/** What the message around a block must know of it. */
export interface BlockFacts {
  links: readonly (LinkToken | ImageToken)[];
  /** Those of them that lead to a film or song with an official player. */
  films: readonly LinkToken[];
  /** The list items and cells in which they stand. */
  places: readonly (ListItem | TableCell)[];
  /** Runs of text with sources in brackets. */
  citedRuns: readonly (readonly MarkdownToken[])[];
  definitions: readonly FootnoteDefToken[];
  references: readonly FootnoteRefToken[];
  /** It has to do with footnotes. */
  isNoted: boolean;
}

const isFilm = (link: LinkToken) => linkKindOf(link).embed !== undefined;

const facts = new WeakMap<MarkdownToken, BlockFacts>();

/** Most blocks hold none of this, which is quick to tell. */
const mayHoldFacts = /[[@]|:\/\/|www\.|<a\s/i;

const noFacts: BlockFacts = {
  links: [],
  films: [],
  places: [],
  citedRuns: [],
  definitions: [],
  references: [],
  isNoted: false,
};

/** Found once for each block, however often the text around it grows. */
export function factsOf(token: MarkdownToken): BlockFacts {
  const known = facts.get(token);
  if (known) return known;
  const found = mayHoldFacts.test(token.raw) ? findFacts(token) : noFacts;
  facts.set(token, found);
  return found;
}

function findFacts(token: MarkdownToken): BlockFacts {
  const links: (LinkToken | ImageToken)[] = [];
  const places = new Set<ListItem | TableCell>();
  walkTokens([token], (link, { listItem, cell }) => {
    links.push(link);
    for (const place of [listItem, cell]) if (place) places.add(place);
  });
  const footnotes = token.raw.includes("[^")
    ? footnotesIn(token)
    : { definitions: [], references: [] };
  return {
    links,
    films: links.filter((link): link is LinkToken => link.type === "link" && isFilm(link)),
    places: [...places],
    citedRuns: links.length > 0 && /[(（]/.test(token.raw) ? citedRunsOf(token) : [],
    ...footnotes,
    isNoted: footnotes.definitions.length + footnotes.references.length > 0,
  };
}

/** Every run of text in a block, in its order. */
function runsOf(token: MarkdownToken): (readonly MarkdownToken[])[] {
  if (token.type === "list") {
    return token.items.flatMap((item) => childTokens(item.tokens).flatMap(runsOf));
  }
  if (token.type === "table") {
    return [token.header, ...token.rows]
      .flat()
      .flatMap((cell) => [
        cell.tokens as MarkdownToken[],
        ...childTokens(cell.tokens).flatMap(runsOf),
      ]);
  }
  if (token.type === "detailsBlock") {
    return [token.summaryTokens, ...token.bodyTokens.flatMap(runsOf)];
  }
  if (token.type === "footnoteDef") return token.bodyTokens.flatMap(runsOf);
  if (token.type === "link" || token.type === "image" || !("tokens" in token)) return [];
  const children = childTokens(token.tokens);
  return [children, ...children.flatMap(runsOf)];
}

const citedRunsOf = (token: MarkdownToken) =>
  runsOf(token).filter((run) => citationGroupsOf(run, isSourceLink).length > 0);
