import type { InteractionStep } from "@zundra/gateway/interactions";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { structuredContentOf, zundraSearchPayload } from "@zundra/protocol/tool-results";
import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";

export const searchTools = ["search_web", "web_search", "google_search"] as const;
export const pageTools = ["read_url", "read_url_content", "view_content_chunk"] as const;

interface Source {
  url: string;
  title?: string | undefined;
}

const isAmong = (names: readonly string[], tool: unknown) => names.includes(String(tool));
const isWebAddress = (url: string) => /^https?:\/\//i.test(url);

/** An agent's turn in the form of an interaction: its searches, the pages it has read, and its answer with sources. */
export function answerSteps(calls: readonly TurnItem[], text: string): InteractionStep[] {
  const sources = new Map<string, Source>();
  const note = (source: Source) => {
    if (!sources.has(source.url)) sources.set(source.url, source);
  };
  const steps: InteractionStep[] = [];
  const pages: Record<string, unknown>[] = [];
  for (const call of calls) {
    if (isAmong(searchTools, call.tool)) steps.push(...searchSteps(call, note));
    else if (isAmong(pageTools, call.tool)) {
      const read = readPages(call, note);
      if (read.urls.length > 0) {
        steps.push({ type: "url_context_call", arguments: { urls: read.urls } });
      }
      pages.push(...read.rows);
    }
  }
  if (pages.length > 0) steps.push({ type: "url_context_result", result: pages });
  const end = Buffer.byteLength(text);
  const annotations = [...sources.values()].map(({ url, title }) => ({
    type: "url_citation",
    url,
    ...(title && { title }),
    ...(end > 0 && { start_index: 0, end_index: end }),
  }));
  const part = { type: "text", text, ...(annotations.length > 0 && { annotations }) };
  return [...steps, { type: "model_output", content: [part] }];
}

const argumentsOf = ({ arguments: args }: TurnItem) => (isRecord(args) ? args : {});

function searchSteps(call: TurnItem, note: (source: Source) => void): InteractionStep[] {
  const { result, status, error } = call;
  const payload = zundraSearchPayload(result);
  const query = payload.query || textOf(argumentsOf(call).query);
  const found = payload.sources
    .filter(({ url }) => isWebAddress(url))
    .map(({ url, title }) => ({ url, ...(title && { title }) }));
  found.forEach(note);
  const isOver = status === "completed" || status === "failed" || Boolean(error);
  const isEmpty = !payload.text && payload.sources.length === 0;
  const hasFailed = Boolean(error) || status === "failed" || isEmpty;
  return [
    ...(query
      ? [{ type: "google_search_call", arguments: { queries: [query] }, queries: [query] }]
      : []),
    ...(found.length > 0 || isOver
      ? [{ type: "google_search_result", result: found, ...(hasFailed && { is_error: true }) }]
      : []),
  ];
}

function readPages(call: TurnItem, note: (source: Source) => void) {
  const args = argumentsOf(call);
  const asked = textOf(args.Url) || textOf(args.url);
  const items = recordsIn(structuredContentOf(call.result)?.items).flatMap((item) => {
    const resolved = textOf(item.resolvedUrl);
    const url = textOf(item.url) || resolved;
    const isRead = item.retrievalStatus === "read" || Boolean(item.content);
    return url ? { url, resolved: resolved || url, title: textOf(item.title), isRead } : [];
  });
  const texts = recordsIn(isRecord(call.result) ? call.result.content : undefined);
  const hasText =
    typeof call.result === "string"
      ? call.result.trim() !== ""
      : texts.some(({ text }) => textOf(text).trim() !== "");
  const isRead = call.status === "completed" && hasText;
  const all =
    items.length > 0 || !asked ? items : [{ url: asked, resolved: asked, title: "", isRead }];
  for (const { url, title, isRead } of all) if (isRead) note({ url, title });
  return {
    urls: all.map(({ url }) => url),
    rows: all.map(({ url, resolved, isRead }) => ({
      url,
      retrieved_url: resolved,
      status: isRead ? "success" : "error",
    })),
  };
}
