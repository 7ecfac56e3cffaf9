import { isInFlightStatus } from "./item-status.ts";
import { zundraSearchTools } from "./tool-names.ts";
import { structuredContentOf } from "./tool-results.ts";
import { isRecord } from "./values.ts";

export interface SearchToolItem {
  status?: string | undefined;
  name?: string | undefined;
  tool?: string | undefined;
  arguments?: unknown;
  input?: unknown;
  result?: unknown;
  mediaResult?: unknown;
}

type Fields = Record<string, unknown>;

const batchTools = new Set([
  "read_url",
  "search_images",
  "search_video",
  "search_audio",
  "search_places",
  "read_document",
  "inspect_images",
  "inspect_video",
  "inspect_audio",
]);

const toolOf = (item: SearchToolItem) => item.name || item.tool || "";

function argumentsOf(item: SearchToolItem): Fields {
  const given = item.arguments ?? item.input;
  return isRecord(given) ? given : {};
}

/** The records under `key` of the item's structured result. */
function resultList(item: SearchToolItem, key: string): Fields[] | undefined {
  const structured = item.mediaResult ?? structuredContentOf(item.result);
  const list = isRecord(structured) ? structured[key] : undefined;
  if (!Array.isArray(list)) return undefined;
  return list.every(isRecord) ? list : list.filter(isRecord);
}

interface BatchRequest extends Fields {
  id: string;
  arguments: Fields;
}

function batchRequests(item: SearchToolItem): BatchRequest[] | undefined {
  const { batch } = argumentsOf(item);
  if (!batchTools.has(toolOf(item)) || !Array.isArray(batch) || batch.length === 0)
    return undefined;
  const isComplete = batch.every(
    (request) => isRecord(request) && typeof request.id === "string" && isRecord(request.arguments),
  );
  const requests = batch as BatchRequest[];
  const isDistinct = isComplete && new Set(requests.map(({ id }) => id)).size === requests.length;
  return isDistinct ? requests : undefined;
}

/**
 * One record for each request of a batch call; without proper requests the results as they came.
 */
export function batchResultsFor(item: SearchToolItem): Fields[] | undefined {
  const results = resultList(item, "batchResults");
  const requests = batchRequests(item);
  if (!requests) return results;

  const resultById = new Map<unknown, Fields | "ambiguous">();
  for (const result of results ?? []) {
    resultById.set(result.id, resultById.has(result.id) ? "ambiguous" : result);
  }
  return requests.map((request) => {
    const result = resultById.get(request.id);
    return {
      status: isInFlightStatus(item.status) ? item.status : "interrupted",
      ...(result !== "ambiguous" && result),
      id: request.id,
      arguments: request.arguments,
    };
  });
}

function openQueryStatus(status: string | undefined): string | undefined {
  if (isInFlightStatus(status)) return "inProgress";
  return status === "completed" ? "interrupted" : status;
}

/** One record for each query of a search that asked several; nothing for other calls. */
export function queryResultsFor(item: SearchToolItem): Fields[] | undefined {
  const results = resultList(item, "queryResults");
  if (results || !zundraSearchTools.has(toolOf(item))) return results;

  const { query, queries } = argumentsOf(item);
  const asked = [query, ...(Array.isArray(queries) ? queries : [])]
    .filter((text) => typeof text === "string")
    .map((text) => text.trim())
    .filter((text) => text !== "");
  const distinct = [...new Set(asked)];
  if (distinct.length < 2) return undefined;
  const status = openQueryStatus(item.status);
  return distinct.map((text, index) => ({ id: `query-${index + 1}`, query: text, status }));
}

const stepOutput =
  /^\/tmp\/zundra-cloud-lease-[\w-]+\/profile\/zundra\/acp\/([\w-]+)\/\.gemini\/antigravity-cli\/brain\/[\w-]+\/\.system_generated\/steps\/(\d+)\/output\.txt$/;

function decodedPath(path: string): string | undefined {
  if (!path.startsWith("file:///")) return path;
  try {
    return decodeURIComponent(path.slice("file://".length));
  } catch {
    return undefined;
  }
}

/** Marks a file read in which an agent looks at the output of a step of its own chat. */
export function markInternalToolOutput<Item extends SearchToolItem>(
  item: Item & { internalToolOutput?: unknown },
  chatId: string,
): Item & { internalToolOutput?: unknown } {
  const tool = item.tool || item.name;
  if (item.internalToolOutput || (tool !== "read_file" && tool !== "view_file")) return item;
  const { Path, AbsolutePath, path } = argumentsOf(item);
  const read = Path ?? AbsolutePath ?? path;
  const [, chat, step] =
    stepOutput.exec((typeof read === "string" && decodedPath(read)) || "") ?? [];
  return chat === chatId ? { ...item, internalToolOutput: { step: Number(step) } } : item;
}
