import { childTokens } from "../../facts/markdown/tokens.ts";
import type {
  FootnoteDefToken,
  FootnoteRefToken,
  MarkdownToken,
} from "../../facts/markdown/tokens.ts";
import { tokensPlainText } from "./plain-text.ts";

export interface Footnote {
  identifier: string;
  label: string;
  /** From 1, in the order in which the text refers to them. */
  number: number;
  bodyTokens: readonly MarkdownToken[];
  plainText: string;
  refCount: number;
}

export interface FootnoteSet {
  items: readonly Footnote[];
  byIdentifier: ReadonlyMap<string, Footnote>;
  /** The how manieth reference to its footnote each is. */
  refOccurrences: ReadonlyMap<FootnoteRefToken, { item: Footnote; occurrence: number }>;
}

interface FoundFootnotes {
  definitions: readonly FootnoteDefToken[];
  references: readonly FootnoteRefToken[];
}

/** The definitions at the top of a text, in quotes, in lists and in what can be folded. */
function definitionsIn(token: MarkdownToken): FootnoteDefToken[] {
  if (token.type === "footnoteDef") return [token];
  if (token.type === "list") {
    return token.items.flatMap((item) => childTokens(item.tokens).flatMap(definitionsIn));
  }
  if (token.type === "detailsBlock") return token.bodyTokens.flatMap(definitionsIn);
  return token.type === "blockquote" ? childTokens(token.tokens).flatMap(definitionsIn) : [];
}

function referencesIn(token: MarkdownToken): FootnoteRefToken[] {
  switch (token.type) {
    case "footnoteRef":
      return [token];
    case "footnoteDef":
    case "code":
    case "codespan":
    case "html":
      return [];
    case "detailsBlock":
      return [...token.summaryTokens, ...token.bodyTokens].flatMap(referencesIn);
    case "list":
      return token.items.flatMap((item) => childTokens(item.tokens).flatMap(referencesIn));
    case "table":
      return [token.header, ...token.rows]
        .flat()
        .flatMap((cell) => childTokens(cell.tokens).flatMap(referencesIn));
    default:
      return "tokens" in token ? childTokens(token.tokens).flatMap(referencesIn) : [];
  }
}

export const footnotesIn = (token: MarkdownToken): FoundFootnotes => ({
  definitions: definitionsIn(token),
  references: referencesIn(token),
});

/** Numbers the footnotes of a message; nothing where it has none. */
export function numberFootnotes(blocks: readonly FoundFootnotes[]): FootnoteSet | undefined {
  const definitions = new Map<string, FootnoteDefToken>();
  for (const definition of blocks.flatMap((block) => block.definitions)) {
    if (!definitions.has(definition.identifier)) definitions.set(definition.identifier, definition);
  }
  if (definitions.size === 0) return undefined;

  const byIdentifier = new Map<string, Footnote>();
  const refOccurrences = new Map<FootnoteRefToken, { item: Footnote; occurrence: number }>();
  const itemOf = (definition: FootnoteDefToken): Footnote => {
    const { identifier, label, bodyTokens } = definition;
    const item = byIdentifier.get(identifier) ?? {
      identifier,
      label,
      number: byIdentifier.size + 1,
      bodyTokens,
      plainText: tokensPlainText(bodyTokens),
      refCount: 0,
    };
    byIdentifier.set(identifier, item);
    return item;
  };
  const references = [
    ...blocks.flatMap((block) => block.references),
    ...[...definitions.values()].flatMap(({ bodyTokens }) => bodyTokens.flatMap(referencesIn)),
  ];
  for (const reference of references) {
    const definition = definitions.get(reference.identifier);
    if (!definition) continue;
    const item = itemOf(definition);
    item.refCount += 1;
    refOccurrences.set(reference, { item, occurrence: item.refCount });
  }
  for (const definition of definitions.values()) itemOf(definition);
  return { items: [...byIdentifier.values()], byIdentifier, refOccurrences };
}
