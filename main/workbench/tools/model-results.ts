import { longestAnswer, textPart } from "@zundra/gateway/tools/answer-length";
import { omitSearchSuggestions } from "@zundra/gateway/tools/results";
import { isGroundingRedirectUrl, withoutGroundingPointers } from "@zundra/protocol/addresses";
import { detectMediaEmbed } from "@zundra/protocol/media-embeds";
import { dedupeImages } from "@zundra/protocol/media-results";
import type { ToolCallResult, ToolPart } from "@zundra/protocol/tool-results";
import { isRecord, textOf, textStart } from "@zundra/protocol/values";
import { text } from "./tool-answers.ts";

type Fields = Record<string, unknown>;

const recordsIn = (value: unknown): Fields[] =>
  Array.isArray(value) ? value.filter(isRecord) : [];

const richFields = [
  "images",
  "videos",
  "tracks",
  "htmlPath",
  "audioPath",
  "places",
  "items",
  "enriched",
];

/**
 * An answer in the form that a model reads: many agents pass on its texts alone. The same object comes back
 * where nothing has to change.
 */
export function prepareToolResponse(tool: string, result: ToolCallResult): ToolCallResult {
  const { structuredContent: value, content } = result;
  if (!isRecord(value)) return result;
  const isBatch = Array.isArray(value.batchResults);
  if (tool === "web_search" && Array.isArray(value.sources)) {
    return projected(result, webSearchForModel(value, content));
  }
  if (tool === "search_images" && (isBatch || Array.isArray(value.images))) {
    const projection = imageSearchForModel(value);
    const pictures = content.filter(({ type }) => type !== "text");
    const words = [...problemWords(result), text(imageSearchText(projection))];
    return { ...result, structuredContent: projection, content: [...words, ...pictures] };
  }
  if (tool === "search_video" && (isBatch || Array.isArray(value.videos))) {
    const { content: words, ...found } = projected(result, videoSearchForModel(value));
    return { ...found, content: [...problemWords(result), ...words] };
  }
  return richFields.some((name) => Boolean(value[name])) ? withJson(result, value) : result;
}

/** What the agent can do about a search that failed stands in no field. */
const problemWords = ({ isError, content }: ToolCallResult) =>
  isError ? content.filter(({ type }) => type === "text") : [];

const projected = (result: ToolCallResult, projection: Fields): ToolCallResult => ({
  ...result,
  structuredContent: projection,
  content: [text(JSON.stringify(projection, null, 1))],
});

/** Characters of a text that may stand in the answer twice. */
const longestRepeated = 500;

function withJson(result: ToolCallResult, value: Fields): ToolCallResult {
  const { text: words, html, ...others } = value;
  // A page that lies in a file is read there, if at all.
  const rest = value.htmlPath === undefined && html !== undefined ? { ...others, html } : others;
  const texts = result.content.flatMap((part) => (part.type === "text" ? part.text : []));
  const isRepeated = words === undefined || texts.some((told) => told === words);
  const isTold = (fact: unknown) =>
    typeof fact === "string" &&
    fact.length > longestRepeated &&
    texts.some((t) => t.includes(fact));
  const json = JSON.stringify(
    isRepeated ? rest : { text: words, ...rest },
    (_name, fact: unknown) => (isTold(fact) ? undefined : fact),
  );
  if (texts.includes(json)) return result;
  return { ...result, content: [...result.content, text(json)] };
}

const cutNote = "\n[The answer was cut here. Ask for less at once, or for a part.]";

/**
 * The parts of an answer as far as an agent takes them, since it would lose others than the last words, and what it
 * hears beside them.
 */
export function contentForAgent(
  content: readonly ToolPart[],
  { note, mail }: Pick<ToolCallResult, "note" | "mail">,
): ToolPart[] {
  const others = [note, mail].flatMap((words) => (words ? text(words) : []));
  let room = longestAnswer - Buffer.byteLength(others.map((part) => part.text).join(""));
  let isCut = false;
  const told = content.flatMap((part) => {
    if (part.type !== "text") return part;
    if (isCut) return [];
    const { text: words, next } = textPart(part.text, 0, Math.max(0, room));
    room -= Buffer.byteLength(words);
    isCut = next !== undefined;
    return isCut ? text(words.trimEnd() + cutNote) : part;
  });
  return [...told, ...others];
}

/** Leaves out what is not there. */
function fieldsOf(value: Fields, names: readonly string[]): Fields {
  return Object.fromEntries(
    names.flatMap((name) => (value[name] === undefined ? [] : [[name, value[name]]])),
  );
}

function webSearchForModel(value: Fields, content: readonly ToolPart[]): Fields {
  const sources = distinctSources(value.sources);
  const numbers = new Map<unknown, number>(sources.map(({ url }, index) => [url, index + 1]));
  const firstText = content.find((part) => part.type === "text")?.text ?? "";
  const queries = value.searchQueries;
  const enriched = new Map(
    recordsIn(value.enriched)
      .filter(({ url }) => numbers.has(url))
      .map(({ url, title: _title, ...entry }) => [
        url,
        { sourceNumber: numbers.get(url), ...omitSearchSuggestions(entry) },
      ]),
  );
  return {
    text: withoutGroundingPointers(textOf(value.text) || firstText),
    sources,
    ...fieldsOf(value, ["source", "billing"]),
    ...(Array.isArray(queries) && queries.length > 0
      ? { searchQueries: queries }
      : fieldsOf(value, ["query"])),
    ...fieldsOf(value, ["mode", "urlContext", "contextPages", "partialFailure", "error"]),
    ...(Array.isArray(value.queryResults) && {
      queryResults: recordsIn(value.queryResults).map((entry) => ({
        ...fieldsOf(entry, ["query", "status", "error"]),
        sourceNumbers: [
          ...new Set(recordsIn(entry.sources).flatMap(({ url }) => numbers.get(url) ?? [])),
        ],
      })),
    }),
    ...(enriched.size > 0 && { enriched: [...enriched.values()] }),
    ...(value.unresolvedSourceCount ? { unresolvedSourceCount: value.unresolvedSourceCount } : {}),
  };
}

/** The pages of a search, without those that only Google can name. */
export function distinctSources(value: unknown): { url: string; title?: string }[] {
  const sources = new Map<string, { url: string; title?: string }>();
  for (const { url, title } of recordsIn(value)) {
    if (typeof url !== "string" || isGroundingRedirectUrl(url) || sources.has(url)) continue;
    sources.set(url, { url, ...(typeof title === "string" && { title }) });
  }
  return [...sources.values()];
}

const searchFields = ["repeatedCount", "retrieval", "reviewWarning", "emptyReason", "error"];

/** The elements of a list, in all items of a batch or in the one answer there is. */
function listed(value: Fields, list: string): Fields[] {
  if (!Array.isArray(value.batchResults)) return recordsIn(value[list]);
  return recordsIn(value.batchResults).flatMap((part) =>
    recordsIn(part[list]).map((entry) => ({ ...entry, batchId: part.id })),
  );
}

const queryOf = ({ query, arguments: args }: Fields) =>
  query ?? (isRecord(args) ? args.query : undefined);

const lengthOf = (value: unknown) => (Array.isArray(value) ? value.length : 0);

function imageSearchForModel(value: Fields): Fields {
  const images = dedupeImages(listed(value, "images"));
  const otherImages = dedupeImages(listed(value, "otherImages"), images);
  return {
    ...fieldsOf(value, ["source", "billing", "query"]),
    imageCounts: { recommended: images.length, other: otherImages.length },
    images: images.map(imageForModel),
    otherImages: otherImages.map(imageForModel),
    ...(Array.isArray(value.batchResults) && {
      batchResults: recordsIn(value.batchResults).map((part) => ({
        id: part.id,
        query: queryOf(part),
        status: part.status,
        imageCounts: { recommended: lengthOf(part.images), other: lengthOf(part.otherImages) },
        ...fieldsOf(part, searchFields),
      })),
    }),
    ...fieldsOf(value, [
      "retrieval",
      "reviewWarning",
      "recoveryWarning",
      "emptyReason",
      "error",
      "partialFailure",
    ]),
  };
}

/** What is needed to choose a picture: its file and what is known of it. */
const imageForModel = (image: Fields) =>
  fieldsOf(image, [
    "batchId",
    "path",
    "originalPath",
    "title",
    "sourceUrl",
    "imageUrl",
    "mimeType",
    "width",
    "height",
    "assessment",
  ]);

/** JSON with a line for each picture, so that an agent that sees only part of it sees whole ones. */
function imageSearchText({ images, otherImages, ...fields }: Fields): string {
  const members = Object.entries(fields).flatMap(([name, value]) =>
    value === undefined ? [] : `${JSON.stringify(name)}:${JSON.stringify(value)}`,
  );
  const lines = [...members, lineByLine("images", images), lineByLine("otherImages", otherImages)];
  return `{\n${lines.join(",\n")}\n}`;
}

const lineByLine = (name: string, value: unknown) =>
  `"${name}":[\n${recordsIn(value)
    .map((image) => JSON.stringify(image))
    .join(",\n")}\n]`;

const analysisFields = ["analysisStatus", "analysisSummary", "analysisSource", "analysisError"];

function videoSearchForModel(value: Fields): Fields {
  const videos = new Map<string, Fields>();
  for (const video of listed(value, "videos")) {
    const url = textOf(video.url);
    const key = detectMediaEmbed(url)?.key ?? url;
    if (url && !videos.has(key)) videos.set(key, videoForModel(video));
  }
  return {
    ...fieldsOf(value, ["source", "billing", "query"]),
    videoCount: videos.size,
    videos: [...videos.values()],
    ...fieldsOf(value, [...searchFields, "partialFailure", ...analysisFields]),
    ...(Array.isArray(value.batchResults) && {
      batchResults: recordsIn(value.batchResults).map((part) => ({
        id: part.id,
        query: queryOf(part),
        status: part.status,
        videoCount: lengthOf(part.videos),
        ...fieldsOf(part, [...searchFields, ...analysisFields]),
      })),
    }),
  };
}

function videoForModel(video: Fields): Fields {
  const { textSnippet } = video;
  return {
    ...fieldsOf(video, [
      "url",
      "title",
      "author",
      "platform",
      "durationSeconds",
      "publishedAt",
      "metrics",
    ]),
    ...(typeof textSnippet === "string" && { description: textStart(textSnippet, 1_800) }),
    ...fieldsOf(video, ["assessment", "batchId", "timestamps"]),
  };
}
