import {
  askModel,
  type ContextPage,
  type FoundSource,
  isRefusal,
  silenceOf,
  type Trouble,
  troubleOf,
  withRealAddresses,
} from "./ask.ts";
import type { GoogleClient } from "./google-client.ts";
import type { Research } from "./research.ts";

export interface WebSearchOptions {
  /** The model may read pages whose addresses it knows. */
  urlContext: boolean;
  /** Pages to begin with. */
  urls: readonly string[];
}

export interface WebSearchAnswer extends Trouble {
  text: string;
  sources: FoundSource[];
  contextPages?: ContextPage[];
  queries?: string[];
  searchSuggestions?: string;
  responseStatus?: string;
  /** The findings end in the middle. */
  isCut?: boolean;
}

const instruction =
  "Search the web and report what the pages say about the question below, with figures, names and dates, in the " +
  "question's language. Say so where they disagree or are silent. Write findings only, no advice.";

/** Has a model search the web; its findings come with the pages that they stand on. */
export async function runGeminiWebSearch(
  { resolveRedirect }: Pick<Research, "resolveRedirect">,
  query: string,
  client: GoogleClient,
  model: string,
  signal: AbortSignal,
  { urlContext, urls }: WebSearchOptions,
): Promise<WebSearchAnswer> {
  const start = urls.length > 0 ? `\n\nBegin with these pages:\n${urls.join("\n")}` : "";
  try {
    const answer = await askModel(
      client,
      model,
      {
        parts: [{ text: `${instruction}\n\n${query}${start}` }],
        tools: [{ googleSearch: {} }, ...(urlContext ? [{ urlContext: {} }] : [])],
      },
      signal,
    );
    const sources = await withRealAddresses(answer.sources, resolveRedirect);
    const { text, contextPages, queries, searchSuggestions, ending, isCut } = answer;
    return {
      text,
      sources,
      queries,
      searchSuggestions,
      ...(contextPages.length > 0 && { contextPages }),
      ...(isCut && { isCut }),
      ...endingTrouble(ending, text, sources),
    };
  } catch (error) {
    return { text: "", sources: [], ...troubleOf(error, signal) };
  }
}

function endingTrouble(ending: string, text: string, sources: readonly FoundSource[]) {
  if (text || sources.length > 0) return {};
  const isSilenced = isRefusal(ending) || ending === "MAX_TOKENS";
  return {
    error: isSilenced ? silenceOf({ ending }) : "The search found nothing.",
    errorCode: isRefusal(ending)
      ? "google-search-failed"
      : isSilenced
        ? "search-output-limit"
        : "search-no-results",
    ...(ending && { responseStatus: ending }),
  };
}
