import type { Translate } from "@zundra/localization/strings";
import { errorMarker } from "@zundra/protocol/error-markers";
import { structuredContentOf } from "@zundra/protocol/tool-results";
import { contentText } from "@zundra/protocol/turn-text";
import { isRecord } from "@zundra/protocol/values";
import { friendlyErrorText } from "../../facts/errors/error-feedback.ts";
import {
  errorMessageText,
  isNoResultsText,
  parseErrorMarker,
} from "../../facts/errors/error-markers.ts";
import { firstText, parseToolCall } from "../../facts/tools/tool-call.ts";
import type { ToolCallItem } from "../../facts/tools/tool-call.ts";
import { toolKindOf } from "../../facts/tools/tool-kinds.ts";

/** What our tool service says of a failed call. */
export interface ToolError {
  code?: unknown;
  httpStatus?: unknown;
  message?: unknown;
}

const unpaidCodes: readonly unknown[] = ["google-source-unavailable", "image-search-unavailable"];

/** Why a tool failed; `result` is its error or its error result. */
export function toolFailureText(result: unknown, t: Translate, toolName: string): string {
  const { error, content } = isRecord(result) ? result : {};
  const reported = structuredContentOf(result)?.error ?? error;
  const { code, httpStatus } = isRecord(reported) ? reported : {};
  const text = errorMessageText(result) || contentText(content);
  const kind = parseErrorMarker(text);
  const tool = toolKindOf(toolName);

  if (unpaidCodes.includes(code) || httpStatus === 402 || kind === "credits") {
    return t(`feedback.toolCredits${tool === "image" ? "Image" : ""}.body`);
  }
  if (tool === "read" || tool === "viewImage") {
    if (kind === "file" || kind === "readMissing") return t("feedback.readMissing.body");
    if (kind === "general") return t("feedback.readFailed.body");
  }
  if (tool === "search" && isNoResultsText(text)) return t("feedback.searchNoResults.body");
  if (tool === "search" && kind === "general") return t("feedback.searchFailed.body");
  if (tool === "link" && kind === "general") return t("feedback.webFailed.body");
  return friendlyErrorText(text || result, t);
}

const maxSearchQueries = 3;

interface FailedSearch extends ToolCallItem {
  error?: unknown;
  result?: unknown;
}

/**
 * Why a search failed. `mediaMode` is set for searches of videos and music; "lookup" checks a single
 * link.
 */
export function searchFailureText(
  item: FailedSearch,
  error: ToolError | null | undefined,
  t: Translate,
  mediaMode?: string,
): string {
  const { rawName, rawServer, args } = parseToolCall(item);
  const queries = Array.isArray(args.queries) ? args.queries.length : 0;
  const count = queries + (firstText([args.query]) ? 1 : 0);
  const isWebSearch = rawName === "web_search" && /^zundra_(?:tools|media)$/.test(rawServer);
  const hasWrongCount =
    error?.code === "search-query-count" ||
    item.error === errorMarker("search-query-count") ||
    (!error && !item.error && isWebSearch && count > maxSearchQueries);
  if (hasWrongCount) {
    return count > 0
      ? t("feedback.searchQueryLimit.body", { count, max: maxSearchQueries })
      : t("feedback.searchQueryMissing.body");
  }

  const isLookup = mediaMode === "lookup";
  const key =
    serviceFailure(error ?? {}, rawName, isLookup) ??
    (hasNoResults(item, error) ? "feedback.searchNoResults.body" : undefined) ??
    (mediaMode ? mediaFailure(error?.code) : undefined);
  if (key) return t(key);

  if (parseErrorMarker(item.error) === "general") {
    if (mediaMode) return t(isLookup ? "search.mediaLinkFailed" : "search.mediaFailed");
    if (rawName.endsWith("search_places")) return t("feedback.placesFailed.body");
  }
  return toolFailureText(item.error ?? item.result, t, "web_search");
}

interface Failure {
  code: unknown;
  status: number;
  isImageSearch: boolean;
}

/** What the search service reports, each with its text; the first row that fits. */
const serviceFailures: readonly (readonly [key: string, fits: (failure: Failure) => boolean])[] = [
  [
    "search.imageSearchUnavailable",
    ({ code, status, isImageSearch }) =>
      code === "image-search-unavailable" || (isImageSearch && status === 402),
  ],
  [
    "search.managedSearchUnavailable",
    ({ code, status }) => code === "google-source-unavailable" || status === 402,
  ],
  ["feedback.quota.body", ({ status }) => status === 429],
  [
    "feedback.searchTimeout.body",
    ({ code, status }) => status === 408 || status === 504 || code === "search-timeout",
  ],
  ["feedback.searchOutputLimit.body", ({ code }) => code === "search-output-limit"],
  [
    "feedback.searchUpstreamFailed.body",
    ({ code, status }) => code === "search-upstream-failed" || status >= 500,
  ],
  ["feedback.searchCancelled.body", ({ code }) => code === "search-cancelled"],
  ["feedback.searchToolFailed.body", ({ code }) => code === "google-search-failed"],
  ["feedback.searchIncomplete.body", ({ code }) => code === "search-incomplete"],
  ["search.imageDownloadFailed", ({ code }) => code === "image-download-failed"],
  [
    "search.imageReviewFailed",
    ({ code }) => code === "image-review-failed" || code === "invalid-review-result",
  ],
  ["search.requestRejected", ({ status }) => status === 400],
];

function serviceFailure(error: ToolError, tool: string, isLookup: boolean): string | undefined {
  const failure = {
    code: error.code,
    status: Number(error.httpStatus ?? 0),
    isImageSearch: tool.endsWith("search_images"),
  };
  const key = serviceFailures.find(([, fits]) => fits(failure))?.[0];
  return isLookup && key === "feedback.searchTimeout.body" ? "search.mediaLinkTimeout" : key;
}

function hasNoResults({ error, result }: FailedSearch, reported: ToolError | null | undefined) {
  const isSaid = reported?.code === "search-no-results" || reported?.code === "search-no-result";
  const texts = [error, reported, isRecord(result) ? contentText(result.content) : result];
  return isSaid || texts.some((text) => isNoResultsText(errorMessageText(text)));
}

function mediaFailure(code: unknown): string | undefined {
  switch (code) {
    case "unsupported-audio-platform":
    case "unsupported-video-platform":
    case "unsupported-audio-kind":
      return "search.mediaPlatformUnavailable";
    case "unsupported-audio-url":
    case "video-url-mismatch":
      return "search.mediaLinkUnsupported";
    default:
      return undefined;
  }
}
