import { type FoundPlace, foundPlaceOf } from "@zundra/protocol/tool-finds/places";
import { isRecord, recordsIn, textOf, trimmedText } from "@zundra/protocol/values";
import { InteractionsError } from "../interactions.ts";
import {
  askModel,
  type ContextPage,
  type FoundSource,
  type ModelAnswer,
  type Trouble,
  troubleOf,
  withRealAddresses,
} from "./ask.ts";
import type { GoogleClient } from "./google-client.ts";
import type { Research } from "./research.ts";

type Fields = Record<string, unknown>;

export interface PlacesSearchOptions {
  latitude?: number | undefined;
  longitude?: number | undefined;
  googleSearch: boolean;
  urlContext: boolean;
  urls: readonly string[];
}

export interface PlacesSearchAnswer extends Trouble {
  text: string;
  places: FoundPlace[];
  sources: FoundSource[];
  queries?: string[];
  mapsQueries?: string[];
  contextPages?: ContextPage[];
  enabledTools?: string[];
  usedTools?: string[];
  researchModel?: string;
  partialFailure?: boolean;
  /** The service took Maps only alone. */
  capabilityFallback?: boolean;
  groundingStatus?: "grounded" | "no-places";
  searchSuggestions?: string;
}

const lastLines =
  'End with one line for each place, in this form: "PLACE: name | rating | number of reviews | kind of place | price level | address". The name is that of Google Maps; leave out what Google Maps doesn\'t tell, but keep the bars.';

const webOnly =
  "No verified Google Maps place was returned; the findings above are web evidence only.";
const nothing = "Google Maps did not return verified places for this query.";

/** Asks Google Maps, and the web beside it. */
export async function runGeminiPlacesSearch(
  { resolveRedirect }: Pick<Research, "resolveRedirect">,
  query: string,
  client: GoogleClient,
  model: string,
  signal: AbortSignal,
  options: PlacesSearchOptions,
): Promise<PlacesSearchAnswer> {
  const { googleSearch, urlContext, urls } = options;
  const enabled = [
    "google_maps",
    ...(googleSearch ? ["google_search"] : []),
    ...(urlContext ? ["url_context"] : []),
  ];
  const start = urls.length > 0 ? `\n\nBegin with these pages:\n${urls.join("\n")}` : "";
  const text = `Find places on Google Maps for this, and say what speaks for each, with address and rating, in the question's language. ${lastLines}\n\n${query}${start}`;
  const ask = (tools: readonly string[]) =>
    askModel(client, model, questionFor(text, tools, options), signal);
  let tools: readonly string[] = enabled;
  try {
    let answer: ModelAnswer;
    try {
      answer = await ask(enabled);
    } catch (error) {
      const isRefused = error instanceof InteractionsError && error.status === 400;
      if (!isRefused || enabled.length === 1) throw error;
      tools = ["google_maps"];
      answer = await ask(tools);
    }
    const sources = await withRealAddresses(answer.sources, resolveRedirect);
    return {
      ...answerFrom(answer, sources),
      enabledTools: [...tools],
      researchModel: model,
      ...(tools !== enabled && { capabilityFallback: true }),
    };
  } catch (error) {
    return { text: "", places: [], sources: [], ...troubleOf(error, signal) };
  }
}

const toolFields: Readonly<Record<string, string>> = {
  google_maps: "googleMaps",
  google_search: "googleSearch",
  url_context: "urlContext",
};

function questionFor(
  text: string,
  tools: readonly string[],
  { latitude, longitude }: PlacesSearchOptions,
) {
  const latLng = { latitude, longitude };
  return {
    parts: [{ text }],
    tools: tools.map((name) => ({ [toolFields[name] ?? name]: {} })),
    ...(latitude !== undefined && { toolConfig: { retrievalConfig: { latLng } } }),
  };
}

function answerFrom(answer: ModelAnswer, sources: FoundSource[]): PlacesSearchAnswer {
  const { queries, contextPages, searchSuggestions } = answer;
  const { words: text, told } = readPlaceLines(answer.text);
  const places = answer.places.flatMap((place) => placeOf(place, told));
  const distinct = [...new Map(places.map((place) => [place.mapsUrl, place])).values()];
  const hasPlaces = distinct.length > 0;
  const closing = text.trim() && sources.length > 0 ? `${text}\n\n${webOnly}` : nothing;
  return {
    text: hasPlaces ? text : closing,
    places: distinct,
    sources,
    queries,
    mapsQueries: [],
    contextPages,
    usedTools: [
      ...(hasPlaces ? ["google_maps"] : []),
      ...(sources.length > 0 ? ["google_search"] : []),
      ...(contextPages.length > 0 ? ["url_context"] : []),
    ],
    partialFailure: answer.isCut || contextPages.some(({ status }) => status !== "success"),
    groundingStatus: hasPlaces ? "grounded" : "no-places",
    searchSuggestions,
  };
}

/** Google Maps vouches for a place by its name and page alone; the rest is in the model's words. */
function placeOf({ uri, title, placeId, text, placeAnswerSources }: Fields, told: ToldPlaces) {
  const name = trimmedText(title);
  if (typeof uri !== "string" || !name) return [];
  const snippets = isRecord(placeAnswerSources) ? placeAnswerSources.reviewSnippets : undefined;
  const review = recordsIn(snippets)
    .map((snippet) => textOf(snippet.review) || textOf(snippet.title))
    .find(Boolean);
  const facts = told.get(name.toLowerCase());
  return [
    foundPlaceOf({
      title: name,
      mapsUrl: uri,
      placeId,
      reviewSnippet: review,
      summary: text,
      ...facts,
    }),
  ];
}

type ToldPlaces = ReadonlyMap<string, Fields>;

const placeLine = /^[ \t*-]*PLACE:[\s*]*(.+)$/gm;

/** What the model tells of each place, by its name, and its answer without that. */
function readPlaceLines(text: string): { words: string; told: ToldPlaces } {
  const rows = [...text.matchAll(placeLine)].map(([, line = ""]) =>
    line.split("|").map((fact) => fact.trim()),
  );
  const told = rows.map(
    ([name = "", rating, reviews = "", category, priceLevel, address]) =>
      [
        name.toLowerCase(),
        {
          rating: Number(rating?.replace(",", ".")),
          // "1.2K" are not twelve.
          userRatingCount: /\d\s*[km]/i.test(reviews)
            ? undefined
            : Number(reviews.replace(/\D/g, "")),
          category,
          priceLevel,
          address,
        },
      ] as const,
  );
  return { words: text.replace(placeLine, "").trim(), told: new Map(told) };
}
