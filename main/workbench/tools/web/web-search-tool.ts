import type { EnrichedSource } from "@zundra/gateway/research/enrich-sources";
import type { WebSearchAnswer } from "@zundra/gateway/research/web-search";
import { MAX_WEB_SEARCH_QUERIES } from "@zundra/gateway/tools/search-tools";
import { MediaInputError } from "@zundra/gateway/interactions";
import { parseAddress, withoutGroundingPointers } from "@zundra/protocol/addresses";
import type { ToolCallResult } from "@zundra/protocol/tool-results";
import { TimeoutError, withLimits } from "@zundra/system/limits";
import { distinctSources } from "../model-results.ts";
import { failure, text } from "../tool-answers.ts";
import type { ToolCall, ToolHandler } from "../tool-call.ts";
import { requiredText } from "../tool-inputs.ts";
import { unavailableHint } from "../unavailable-hints.ts";
import { startingPages } from "./starting-pages.ts";

type Fields = Record<string, unknown>;

const patienceMs = 120_000;
/** How many pages of communities one call asks for more, over all its queries. */
const mostEnriched = 6;

interface Answer extends WebSearchAnswer {
  enriched?: EnrichedSource[];
}

interface Search {
  call: ToolCall;
  queries: string[];
  mode: string;
  urls: string[];
  urlContext: boolean;
  /** By the place of their query; those that are missing are still on their way. */
  answers: (Answer | undefined)[];
}

/** Searches the web with Google, several queries at the same time. */
export const webSearch: ToolHandler = async (call) => {
  const queries = queriesOf(call.args);
  if (!queries) return refuseCount(call);
  const search = readSearch(call, queries);
  if (!call.lease.hasGoogleSource) {
    const fields = { query: queries.join(", "), searchQueries: queries };
    return call.unavailable(unavailableHint(call.tool), fields);
  }
  call.useProvider("gemini");
  call.progress(
    queries.length > 1
      ? `Searching Google · ${queries.length} independent queries in parallel...`
      : `Searching Google for "${queries[0]?.slice(0, 60)}"...`,
  );
  if (queries.length > 1) preview(search);
  await Promise.all(queries.map((query, index) => searchOne(search, query, index)));
  call.checkActive();
  return isAnswered(search) ? succeed(search) : fail(search);
};

function queriesOf({ query, queries }: Fields): string[] | undefined {
  const inputs: unknown[] = [
    ...(typeof query === "string" ? [query] : []),
    ...(Array.isArray(queries) ? (queries as unknown[]) : []),
  ];
  if (inputs.length === 0 || inputs.length > MAX_WEB_SEARCH_QUERIES) return undefined;
  return [...new Set(inputs.map((input) => requiredText(input, "Search query").trim()))];
}

function refuseCount(call: ToolCall): ToolCallResult {
  const maxQueries = MAX_WEB_SEARCH_QUERIES;
  const payload = { sources: [], error: { code: "search-query-count", maxQueries } };
  call.publish(payload);
  return failure(
    `Provide between 1 and ${maxQueries} search queries. Combine related questions into one query.`,
    payload,
  );
}

function readSearch(call: ToolCall, queries: string[]): Search {
  const { mode = "auto" } = call.args;
  if (mode !== "auto" && mode !== "search") {
    throw new MediaInputError("Search mode must be auto or search.");
  }
  const urlContext = mode === "auto" && call.lease.capabilities.urlContext !== false;
  const refusal = "Starting URLs require mode=auto with URL Context enabled.";
  const urls = startingPages(call.args, urlContext, refusal);
  return { call, queries, mode, urls, urlContext, answers: [] };
}

async function searchOne(search: Search, query: string, index: number): Promise<void> {
  const { call, urlContext, urls } = search;
  let answer: Answer;
  try {
    answer = await withLimits({ signal: call.signal, timeoutMs: patienceMs }, (signal) =>
      call.gateway.runGeminiWebSearch(query, call.googleClient(), call.model, signal, {
        urlContext,
        urls,
      }),
    );
  } catch (error) {
    call.checkActive();
    const isLate = error instanceof TimeoutError;
    answer = {
      text: "",
      sources: [],
      error: isLate ? "Google Search timed out." : "Google Search request failed.",
      errorCode: isLate ? "search-timeout" : "search-request-failed",
      ...(isLate && { httpStatus: 408 }),
    };
  }
  search.answers[index] = answer;
  call.lease.notePayment(answer.httpStatus);
  if (search.queries.length > 1 || isSuccess(answer)) preview(search);
  if (isSuccess(answer)) await enrich(search, answer, index);
}

async function enrich(search: Search, answer: Answer, index: number): Promise<void> {
  const { call, queries } = search;
  const share = Math.floor((mostEnriched + queries.length - 1 - index) / queries.length);
  try {
    const found = await call.gateway.enrichSearchSources(answer.sources, call.signal, share);
    if (found.length === 0) return;
    answer.enriched = found;
    preview(search);
  } catch {
    // The search is as good without it.
    call.checkActive();
  }
}

const isSuccess = (answer: Answer | undefined): answer is Answer =>
  answer !== undefined && !answer.error && (answer.text !== "" || answer.sources.length > 0);

const isAnswered = ({ answers }: Search) => answers.some(isSuccess);

/** Each thing once, by its address. */
const distinct = <Entry extends { url: string }>(entries: readonly Entry[]): Entry[] =>
  [...new Map(entries.toReversed().map((entry) => [entry.url, entry])).values()].toReversed();

const isWeb = ({ url }: { url: string }) => /^https?:$/.test(parseAddress(url)?.protocol ?? "");

function findings({ call, queries, mode, urls, urlContext, answers }: Search) {
  const good = answers.filter(isSuccess);
  const contextPages = distinct(good.flatMap((answer) => answer.contextPages ?? []));
  const sources = distinct(good.flatMap((answer) => answer.sources));
  const enriched = distinct(good.flatMap((answer) => answer.enriched ?? []));
  const suggestions = good.flatMap(({ searchSuggestions }) => searchSuggestions || []);
  return {
    ...call.googleProvenance,
    query: queries.join(", "),
    searchQueries: queries,
    ...(queries.length > 1 && { queryResults: queryResults(queries, answers) }),
    mode,
    urls,
    urlContext,
    contextPages,
    sources: sources.filter(isWeb),
    ...(enriched.length > 0 && { enriched }),
    ...(suggestions.length > 0 && { searchSuggestions: suggestions }),
  };
}

function queryResults(queries: readonly string[], answers: Search["answers"]): Fields[] {
  return queries.map((query, index) => {
    const answer = answers[index];
    const entry = { id: `query-${index + 1}`, query };
    if (!answer) return { ...entry, status: "inProgress" };
    if (!isSuccess(answer)) return { ...entry, status: "failed", error: errorOf(answer) };
    const { sources, contextPages, enriched } = answer;
    return {
      ...entry,
      status: "completed",
      text: answer.text,
      sources,
      ...(contextPages && { contextPages }),
      ...(enriched && { enriched }),
    };
  });
}

const errorOf = ({
  errorCode = "search-no-result",
  httpStatus,
  responseStatus,
}: WebSearchAnswer) => ({
  code: errorCode,
  ...(httpStatus !== undefined && { httpStatus }),
  ...(responseStatus && { status: responseStatus }),
});

function preview(search: Search): void {
  const { call, queries, answers } = search;
  const headed = queries.flatMap((query, index) => {
    const answer = answers[index];
    if (!isSuccess(answer)) return [];
    return queries.length > 1 ? `## ${query}\n${answer.text}` : answer.text;
  });
  call.preview({
    ...findings(search),
    completedQueries: answers.filter(Boolean).length,
    totalQueries: queries.length,
    text: headed.join("\n\n"),
  });
}

function fail(search: Search): ToolCallResult {
  const { call, queries, answers } = search;
  const errors = answers.map((answer) => errorOf(answer ?? { text: "", sources: [] }));
  const isSame = new Set(errors.map((error) => JSON.stringify(error))).size === 1;
  const payload = {
    ...call.googleProvenance,
    searchQueries: queries,
    ...(queries.length > 1 && { queryResults: queryResults(queries, answers) }),
    sources: [],
    error: isSame ? errors[0] : { code: "search-batch-failed" },
  };
  call.publish(payload);
  const isOutOfCredit = errors.some(({ httpStatus }) => httpStatus === 402);
  return failure(
    isOutOfCredit
      ? unavailableHint(call.tool)
      : "Google Search did not return a successful result.",
    payload,
  );
}

function succeed(search: Search): ToolCallResult {
  const { call, queries, answers, urlContext } = search;
  const sections = queries.map((query, index) => {
    const answer = answers[index];
    const words = isSuccess(answer) ? answer.text : missingWords(answer);
    return queries.length > 1 ? `## ${query}\n${words}` : words;
  });
  const found = findings(search);
  const { contextPages } = found;
  const asked = answers.flatMap((answer) => answer?.queries ?? []);
  const payload = {
    ...found,
    usedTools: ["google_search", ...(contextPages.length > 0 ? ["url_context"] : [])],
    partialFailure: !answers.every((answer) => isSuccess(answer) && !answer.isCut),
    text: sections.join("\n\n"),
    ...(asked.length > 0 && { queries: asked }),
  };
  call.publish(payload);

  const { searchSuggestions: _suggestions, ...told } = payload as Fields;
  const sources = distinctSources(payload.sources);
  const unresolved = payload.sources.length - sources.length;
  const words = withoutGroundingPointers(payload.text);
  const lines = [
    words,
    sources.length > 0 && `Sources:\n${sources.map(lineFor).join("\n")}`,
    contextPages.length > 0 &&
      `URL Context retrievals (not verbatim page bodies):\n${contextPages
        .map(({ url, status }) => `- ${url}: ${status}`)
        .join("\n")}`,
    `Source: Google Search${urlContext ? " with optional URL Context" : ""} (${call.lease.billingLabel}).`,
  ];
  return {
    content: [text(lines.filter(Boolean).join("\n\n"))],
    structuredContent: {
      ...told,
      text: words,
      sources,
      ...(unresolved > 0 && { unresolvedSourceCount: unresolved }),
    },
  };
}

export const lineFor = ({ url, title }: { url: string; title?: string }) =>
  `- ${title || url}: ${url}`;

function missingWords(answer: WebSearchAnswer | undefined): string {
  return `This Google Search query ${reasonOf(answer)}; no live findings were returned for it.`;
}

function reasonOf({ errorCode, httpStatus }: Partial<WebSearchAnswer> = {}): string {
  if (httpStatus === 429) return "was rate limited";
  if (httpStatus === 408 || httpStatus === 504 || errorCode === "search-timeout")
    return "timed out";
  if (errorCode === "search-output-limit") return "hit the response length limit";
  if (errorCode === "search-upstream-failed") return "failed on the search service";
  return errorCode === "google-search-failed" ? "returned a Google Search tool error" : "failed";
}
