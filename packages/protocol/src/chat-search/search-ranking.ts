import { withoutMarks } from "../previews.ts";
import type { SearchOptions, SearchReply, SearchResult } from "../records/search.ts";
import { compareTexts } from "../compare-texts.ts";
import { fold, type SearchDocument } from "./search-documents.ts";

const maximumTerms = 20;

/** The words and quoted phrases of a query, in the form in which texts are compared. */
export function searchTerms(query: string): string[] {
  const tokens = query.match(/"[^"]+"|\S+/g) ?? [];
  const terms = tokens.map((token) => fold(token.replace(/^"|"$/g, ""))).filter(Boolean);
  return [...new Set(terms)].slice(0, maximumTerms);
}

export interface Page {
  offset: number;
  limit: number;
}

/** How much of a message is shown, and how much of that stands before the first word that was found. */
export interface Excerpt {
  lead: number;
  length: number;
}

interface Match {
  document: SearchDocument;
  score: number;
}

/** What a query has found so far. Only what can still come onto the asked page is kept. */
export class SearchRanking {
  readonly terms: readonly string[];
  readonly #query: string;
  readonly #kind: SearchOptions["kind"];
  readonly #page: Page;
  readonly #excerpt: Excerpt;
  readonly #counts = { chat: 0, message: 0, attachment: 0, project: 0 };
  #matches: Match[] = [];
  #total = 0;
  /** Chats that could not be read. */
  incomplete = 0;

  constructor(
    query: string,
    kind: SearchOptions["kind"],
    page: Page,
    excerpt: Excerpt = { lead: 55, length: 200 },
  ) {
    this.#excerpt = excerpt;
    this.terms = searchTerms(query);
    this.#query = fold(query.trim());
    this.#kind = kind;
    this.#page = page;
  }

  /** How many were found of the kind that is looked for. */
  get total(): number {
    return this.#total;
  }

  add(document: SearchDocument): void {
    if (!this.terms.every((term) => document.folded.includes(term))) return;
    const { kind } = document.result;
    this.#counts[kind] += 1;
    const isChatContent = kind === "chat" || kind === "message";
    if (this.#kind && this.#kind !== kind && !(this.#kind === "chats" && isChatContent)) return;
    this.#total += 1;
    this.#matches.push({ document, score: this.#score(document) });
    if (this.#matches.length > 2 * (this.#page.offset + this.#page.limit)) this.#keepBest();
  }

  reply(): SearchReply {
    this.#keepBest();
    const results = this.#matches
      .slice(this.#page.offset)
      .map(({ document }) => withSnippet(document, this.terms, this.#excerpt));
    const { incomplete } = this;
    return { results, total: this.#total, counts: { ...this.#counts }, incomplete };
  }

  #keepBest(): void {
    const { offset, limit } = this.#page;
    this.#matches = this.#matches.toSorted(bestFirst).slice(0, offset + limit);
  }

  #score({ result, folded, name }: SearchDocument): number {
    if (this.terms.length === 0)
      return { chat: 10, attachment: 5, message: 0, project: 0 }[result.kind];
    const inText = folded.includes(this.#query) ? 25 : 5;
    return (
      inText + this.#scoreName(name) + (result.kind === "chat" ? 10 : 0) - (result.archived ? 8 : 0)
    );
  }

  #scoreName(name: string): number {
    if (name === this.#query) return 140;
    if (name.startsWith(this.#query)) return 115;
    return name.includes(this.#query) ? 95 : 0;
  }
}

function bestFirst(a: Match, b: Match): number {
  const [first, second] = [a.document.result, b.document.result];
  return (
    b.score - a.score ||
    compareTexts(second.updatedAt, first.updatedAt) ||
    compareTexts(first.id, second.id)
  );
}

/** Messages are shown from shortly before the first word that was found. */
function withSnippet(
  { result, text }: SearchDocument,
  terms: readonly string[],
  { lead, length }: Excerpt,
): SearchResult {
  if (result.kind !== "message") return result;
  const shown = result.role === "assistant" ? withoutMarks(text) : text;
  const compact = shown.replace(/\s+/g, " ").trim();
  const folded = fold(compact);
  const places = terms.map((term) => folded.indexOf(term)).filter((place) => place >= 0);
  const start = Math.max(0, Math.min(...(places.length > 0 ? places : [0])) - lead);
  const end = start + length;
  const snippet = `${start > 0 ? "…" : ""}${compact.slice(start, end)}${end < compact.length ? "…" : ""}`;
  return { ...result, snippet };
}
