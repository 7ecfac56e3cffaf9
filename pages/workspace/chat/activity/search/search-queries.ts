import type { Translate } from "@zundra/localization/strings";
import { isRecord } from "@zundra/protocol/values";
import { parseSourceLinks, sourceCollector } from "../../../facts/links/source-collector.ts";
import type { Source } from "../../../facts/links/source-collector.ts";
import { firstText, parseToolCall, shortToolName } from "../../../facts/tools/tool-call.ts";
import { answerOf } from "../card-call.ts";
import type { CardItem } from "../card-call.ts";
import { recordsIn } from "../media/media-result.ts";
import type { Fields, MediaResult } from "../media/media-result.ts";
import { toolResultView } from "../tool-result-view.ts";

/** What agents and services say of a search besides its result. */
export interface SearchItem extends CardItem {
  query?: unknown;
  queries?: unknown;
  action?: unknown;
  results?: unknown;
  sources?: unknown;
  summary?: unknown;
}

export interface SearchFacts {
  queries: string[];
  domain: string;
  sources: readonly Source[];
  summaryText: string;
}

const textsIn = (...values: unknown[]): string[] =>
  values
    .flat()
    .map((value) => firstText([value]))
    .filter(Boolean);

export const isPlacesSearch = (item: CardItem): boolean =>
  /(?:^|[_.:/])search_places$/.test(shortToolName(parseToolCall(item).rawName));

/** What a search asked, what it found out, and where. */
export function searchQueriesOf(item: SearchItem, media: MediaResult, t: Translate): SearchFacts {
  const { args } = parseToolCall(item);
  const action: Fields = isRecord(item.action) ? item.action : {};
  const several = textsIn(media.searchQueries, item.queries, action.queries, args.queries);
  const single = [item.query, action.query, action.url, args.query, args.Query, args.q];
  const queries = several.length > 0 ? several : textsIn(firstText([...single, media.query]));

  const told = withoutFrame(summaryOf(item, media, { args, queries, t }), item, media);
  const { text, sources } = splitSources(told, givenSources(item, media, action));
  return {
    queries: [...new Set(queries)],
    domain: firstText([args.domain]),
    sources,
    summaryText: withoutMarks(text),
  };
}

interface Asked {
  args: Fields;
  queries: readonly string[];
  t: Translate;
}

/** "Web search for tides": all that some agents say of a search. */
const saysNothing = /^Web search(?: for\b[^\n]*)?$/i;

function summaryOf(item: SearchItem, media: MediaResult, { args, queries, t }: Asked): string {
  const told = firstText([media.text, args.summary, item.summary].flat());
  if (told) return told;
  const { text = "" } = toolResultView(answerOf(item), t);
  const isEmpty =
    text === t("operation.resultShared") || (queries.length > 0 && saysNothing.test(text.trim()));
  return isEmpty ? "" : text;
}

const noAnswer = /^\s*\(no answer returned\)\s*/i;
const webOnly =
  "No verified Google Maps place was returned; the findings above are web evidence only.";
const noPlaces = "Google Maps did not return verified places for this query.";

/** What our own service writes around an answer, and the page says in its own words. */
function withoutFrame(given: string, item: SearchItem, { groundingStatus }: MediaResult): string {
  const text = given
    .replace(noAnswer, "")
    .trimEnd()
    .replace(/(?:^|\n)Source:[^\n]*Google Search[^\n]*$/i, "");
  if (groundingStatus !== "no-places" || !isPlacesSearch(item)) return text;
  return text.trim() === noPlaces ? "" : text.replace(webOnly, "").trim();
}

function givenSources(item: SearchItem, media: MediaResult, action: Fields) {
  const collector = sourceCollector();
  const given = [media.sources, item.results, action.sources, item.sources].find(Array.isArray);
  for (const { title, domain, source, name, url, uri, href } of recordsIn(given)) {
    collector.addSource(firstText([title, domain, source, name]), firstText([url, uri, href]));
  }
  for (const { title, url } of recordsIn([media.enriched].flat())) {
    collector.addSource(firstText([title]), firstText([url]));
  }
  return collector;
}

const heading = /(?:^|\n)(?:\*\*Sources:?\*\*:?|Sources:)[ \t]*(?:\n|$|(?=\S))/i;

function splitSources(text: string, { sources, addSource }: ReturnType<typeof sourceCollector>) {
  const found = heading.exec(text);
  if (found) {
    parseSourceLinks(text.slice(found.index + found[0].length), addSource);
    return { text: text.slice(0, found.index), sources };
  }
  if (sources.length === 0) {
    parseSourceLinks(text, (label, url) => addSource(label, url));
  }
  return { text, sources };
}

/** Numbers that point into a list that the reader doesn't have. */
const withoutMarks = (text: string) =>
  text
    .replace(noAnswer, "")
    .replace(/(?<![ \t])[ \t]*\[\d+(?:, *\d+)*\](?!\()/g, "")
    .replace(/(?<![ \t])[ \t]+(?=[.,;!?])/g, "")
    .trim();
