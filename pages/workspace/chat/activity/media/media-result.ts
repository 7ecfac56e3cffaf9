import { isInFlightStatus } from "@zundra/protocol/item-status";
import { mergeMediaResult } from "@zundra/protocol/media-results";
import { structuredContentOf } from "@zundra/protocol/tool-results";
import { isRecord } from "@zundra/protocol/values";
import { parseJson, parseToolCall } from "../../../facts/tools/tool-call.ts";
import type { ToolActivityItem } from "../activity-records.ts";
import { partTexts } from "../result-text.ts";
import { stripSearchSuggestions } from "../value-rows.ts";

export type Fields = Record<string, unknown>;

/** A tool's item with what some agents put beside its result. */
export interface MediaItem extends ToolActivityItem {
  enriched?: unknown;
}

/** What a tool found or made, in one form; every other field stays as the tool gave it. */
export interface MediaResult extends Fields {
  videos?: Fields[];
  tracks?: Fields[];
  images?: Fields[];
  otherImages?: Fields[];
  places?: Fields[];
  items?: Fields[];
  sources?: Fields[];
}

const recordLists = [
  "videos",
  "tracks",
  "images",
  "otherImages",
  "places",
  "items",
  "enriched",
  "sources",
];

const hasAny = (list: unknown): list is readonly unknown[] =>
  Array.isArray(list) && list.length > 0;

/** The records of a list; nothing else in it can be shown. */
export const recordsIn = (list: unknown): Fields[] =>
  Array.isArray(list) ? list.filter(isRecord) : [];

const results = new WeakMap<object, { media: MediaResult | undefined }>();

/** What a call found or made; nothing for calls that only answer in words. Worked out once. */
export function mediaResultOf(item: MediaItem): MediaResult | undefined {
  const known = results.get(item);
  if (known) return known.media;
  const media = readMedia(item);
  results.set(item, { media });
  return media;
}

function readMedia(item: MediaItem): MediaResult | undefined {
  const told = isRecord(item.mediaResult) ? item.mediaResult : undefined;
  const answered = payloadOf(item);
  if (!told && !answered) return undefined;
  return cleaned(joined(told ?? {}, answered));
}

function joined(told: Fields, answered: Fields | undefined): Fields {
  if (!answered) return told;
  // An agent is told how many images there are, of which some may have been left out.
  const isCounted = Boolean(answered.imageCounts) && Array.isArray(told.images);
  return isCounted ? { ...told, ...answered } : mergeMediaResult(told, answered);
}

function cleaned(payload: Fields): MediaResult {
  const media: Fields = { ...stripSearchSuggestions(payload) };
  for (const key of recordLists) {
    const list = media[key];
    if (Array.isArray(list) && !list.every(isRecord)) media[key] = list.filter(isRecord);
  }
  return media;
}

function payloadOf({ result, contentItems, enriched }: MediaItem): Fields | undefined {
  const structured = structuredContentOf(result);
  if (structured) return structured;
  const spelled = spelledOut(result, contentItems);
  if (spelled) return spelled;
  const ownLists = ["items", "sources", "images", "otherImages", "videos", "tracks"];
  if (isRecord(result) && ownLists.some((key) => Array.isArray(result[key]))) return result;
  return hasAny(enriched) ? { enriched } : undefined;
}

/** The last text of a result that is a record with something to show. */
function spelledOut(result: unknown, contentItems: unknown): Fields | undefined {
  const parts = isRecord(result) && Array.isArray(result.content) ? result.content : contentItems;
  const texts =
    typeof result === "string" ? [result] : partTexts(parts, ["text", "inputText", "output_text"]);
  for (const text of texts.toReversed()) {
    const value = text.trimEnd().endsWith("}") ? parseJson(text, "{") : undefined;
    if (isRecord(value) && isMedia(value)) return value;
  }
  return undefined;
}

function isMedia(value: Fields): boolean {
  const lists = ["videos", "tracks", "images", "places", "items", "sources"];
  return (
    lists.some((key) => Array.isArray(value[key])) ||
    isChart(value) ||
    isPodcast(value) ||
    typeof value.action === "string" ||
    Boolean(value.workspaceItem ?? value.embedSpec ?? value.embed ?? value.enriched)
  );
}

const hasDatasets = (spec: unknown) => isRecord(spec) && Array.isArray(spec.datasets);

/** Whether a tool drew a chart. */
export const isChart = ({ kind, chartSpec, spec }: Fields): boolean =>
  kind === "chartjs" || kind === "interactive_chart" || hasDatasets(chartSpec) || hasDatasets(spec);

export const isPodcast = (media: Fields): boolean =>
  media.kind === "podcast" ||
  (typeof (media.audioPath ?? media.path) === "string" &&
    [media.transcript, media.turns, media.dialogue].some(Array.isArray));

const workspaceIds = ["id", "documentId", "spreadsheetId", "eventId", "taskId", "draftId"] as const;

/** What was found or made in Google Workspace. */
export function workspaceItemOf(media: Fields): Fields | undefined {
  const item = isRecord(media.workspaceItem) ? media.workspaceItem : media;
  const isItem =
    typeof item.action === "string" &&
    (workspaceIds.some((key) => Boolean(item[key])) || Array.isArray(item.items));
  return isItem ? item : undefined;
}

const communityKeys = ["platform", "stats", "metrics", "topComments", "comments"] as const;

/** Whether more is known of a source than its address. */
export const isCommunitySource = (source: Fields): boolean =>
  communityKeys.some((key) => Boolean(source[key]));

const hasCommunitySource = ({ sources }: MediaResult) => recordsIn(sources).some(isCommunitySource);

const embedSpecs = ({ embedSpec, embed, enriched }: Fields): unknown[] => [
  embedSpec,
  embed,
  ...(isRecord(enriched) ? [enriched.embedSpec, enriched] : []),
];

/** Whether a result has anything that is more than words. */
export function hasWorkspaceItem(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { videos, tracks, images, places, items, enriched, embedSpec, embed } = value;
  return (
    [videos, tracks, images, places, items, enriched].some(hasAny) ||
    isPodcast(value) ||
    isChart(value) ||
    workspaceItemOf(value) !== undefined ||
    hasCommunitySource(value) ||
    isRecord(enriched) ||
    Boolean(embedSpec ?? embed)
  );
}

/** Tools that look at something; what they looked at is no find. */
const lookingTool = /(?:^|[_.:/])(?:read_images|read_document|inspect_(?:images|video|audio))$/;
const pageReader = /(?:^|[_.:/])read_url(?:_content)?$/;
const webSearch = /web[._-]?search|search[._-]?web|google[._-]?search/i;

export const isWebSearch = (item: ToolActivityItem): boolean =>
  item.type === "webSearch" || webSearch.test(parseToolCall(item).rawName);

const hasRetrieval = (media: MediaResult | undefined) =>
  recordsIn(media?.items).some(({ retrievalStatus }) => typeof retrievalStatus === "string");

/** Whether a call reads pages, and says of each how far it came. */
export function isPageReading(item: MediaItem): boolean {
  if (!pageReader.test(parseToolCall(item).rawName)) return false;
  const media = mediaResultOf(item);
  const isOpen = !Array.isArray(media?.items) && isInFlightStatus(item.status);
  return isOpen || hasRetrieval(media);
}

function hasFailed({ status, error, result }: ToolActivityItem): boolean {
  const isError = isRecord(result) && Boolean(result.isError);
  return status === "failed" || status === "declined" || Boolean(error) || isError;
}

/** Whether a turn shows what a call found or made in a place of its own, outside its row. */
export function hasRichMediaResult(item: MediaItem, media = mediaResultOf(item)): boolean {
  if (!media || lookingTool.test(parseToolCall(item).rawName) || isPageReading(item)) return false;
  if (hasFailed(item) && !hasRetrieval(media)) return false;
  const { videos, tracks, images, places, items, enriched } = media;
  if ([videos, tracks, images, places].some(hasAny)) return true;
  if (isPodcast(media) || isChart(media) || workspaceItemOf(media)) return true;
  if (isWebSearch(item)) return false;
  return (
    hasAny(items) ||
    hasAny(enriched) ||
    hasCommunitySource(media) ||
    embedSpecs(media).some((spec) => isRecord(spec) && Boolean(spec.embedUrl))
  );
}
