import type { Translate } from "@zundra/localization/strings";
import { isRecord } from "@zundra/protocol/values";
import { parseJson } from "../../facts/tools/tool-call.ts";
import { toolCatalogEntry } from "../../facts/tools/tool-catalog.ts";
import type { ToolCatalogEntry } from "../../facts/tools/tool-catalog.ts";
import { withVisibleMarks } from "../../facts/visible-marks.ts";
import { isSavedNotice, partTexts, stripCreatedAtHeader } from "./result-text.ts";
import { fieldRows, isScalar, stripSearchSuggestions, valueText } from "./value-rows.ts";
import type { ValueRow } from "./value-rows.ts";

type Fields = Record<string, unknown>;

/** A file or page that a tool names instead of sending it. */
export interface ResourceLink {
  name: string;
  uri: string;
  mimeType?: string;
  size?: number;
}

/** What a tool returned, in the form that shows it best. */
export interface ToolResultView {
  text?: string;
  /** Shown as a table. */
  rows?: Fields[];
  fields?: ValueRow[];
  tools?: ToolCatalogEntry[];
  attachments?: ResourceLink[];
}

/** Results wrap others; what lies deeper than this was made to trip a reader. */
const maxDepth = 20;
const maxTools = 24;
const textTypes = ["text", "inputText", "output_text"];

export function toolResultView(value: unknown, t: Translate): ToolResultView {
  return viewOf(value, t, 0);
}

function viewOf(value: unknown, t: Translate, depth: number): ToolResultView {
  if (value == null || depth > maxDepth) return sharedResult(t);
  if (typeof value === "string") return viewOfText(value, t, depth);
  if (Array.isArray(value)) return viewOfList(value, t, depth);
  return isRecord(value) ? viewOfRecord(value, t, depth) : { text: valueText(value) };
}

/** Stands for a result that only the agent can read. */
const sharedResult = (t: Translate): ToolResultView => ({ text: t("operation.resultShared") });

const machineText = /^(?:data:|Error:)|event:|Traceback|\b(?:Type|Reference)Error\b/;
const isBase64 = (text: string) => text.length >= 512 && !/[^A-Za-z0-9+/=]/.test(text);

function viewOfText(given: string, t: Translate, depth: number): ToolResultView {
  const text = stripCreatedAtHeader(given).trim();
  if (/^[[{]/.test(text)) return viewOf(parseJson(text, "[{"), t, depth + 1);
  const isForAgent = !text || isSavedNotice(text) || machineText.test(text) || isBase64(text);
  return isForAgent ? sharedResult(t) : { text: withVisibleMarks(text) };
}

function viewOfList(list: readonly unknown[], t: Translate, depth: number): ToolResultView {
  if (list.length > 0 && list.every(isRecord)) {
    const texts = partTexts(list, textTypes);
    return texts.length === list.length
      ? viewOfText(texts.join("\n"), t, depth)
      : { rows: [...list] };
  }
  return list.every(isScalar) ? { text: list.join("\n") } : sharedResult(t);
}

function viewOfRecord(given: Fields, t: Translate, depth: number): ToolResultView {
  const record = stripSearchSuggestions(given);
  const { rows, content, contentItems, tools, entries, results } = record;
  const listOr = (list: readonly unknown[], emptyKey: string) =>
    list.length > 0 ? viewOfList(list, t, depth) : { text: t(emptyKey) };

  if (Array.isArray(rows)) return listOr(rows, "activity.noRows");
  if (Array.isArray(content)) return viewOfContent(content, t, depth);
  if (Array.isArray(contentItems)) return viewOfContentItems(contentItems, t, depth);
  if (Array.isArray(tools)) return viewOfTools(tools, t);
  if (Array.isArray(entries)) return listOr(entries, "activity.emptyDirectory");
  if (Array.isArray(results) && record.summary == null && record.text == null) {
    return listOr(results, "activity.emptyDirectory");
  }

  const { summary, message, text, description, output, result, data } = record;
  const told = summary ?? message ?? text ?? description ?? output ?? result ?? data;
  if (told != null) return viewOf(told, t, depth + 1);
  const fields = fieldRows(record, t);
  return fields.length > 0 ? { fields } : sharedResult(t);
}

function viewOfContent(parts: readonly unknown[], t: Translate, depth: number): ToolResultView {
  const text = partTexts(parts).join("\n");
  const attachments = parts.filter(isRecord).flatMap((part) => resourceLink(part) ?? []);
  const view = text || attachments.length === 0 ? viewOfText(text, t, depth) : {};
  return attachments.length > 0 ? { ...view, attachments } : view;
}

function resourceLink({ type, name, uri, mimeType, size }: Fields): ResourceLink | undefined {
  const isLink = type === "resource_link" && typeof name === "string" && typeof uri === "string";
  if (!isLink) return undefined;
  return {
    name,
    uri,
    ...(typeof mimeType === "string" && { mimeType }),
    ...(typeof size === "number" && Number.isFinite(size) && size >= 0 && { size }),
  };
}

/** Our own tools add a text with their sources, which the transcript shows by other means. */
const sourcesText = /^\s*\{\s*"(?:source|billing|sources)"\s*:/;

function viewOfContentItems(items: readonly unknown[], t: Translate, depth: number) {
  const texts = partTexts(items, textTypes);
  const shown = texts.filter((text, index) => index === 0 || !sourcesText.test(text));
  return viewOfText(shown.join("\n"), t, depth);
}

function viewOfTools(given: readonly unknown[], t: Translate): ToolResultView {
  const tools = new Map<string, ToolCatalogEntry>();
  for (const tool of given) {
    const entry = toolCatalogEntry(tool, t);
    const key = entry && `${entry.title}\n${entry.badge ?? ""}`.toLowerCase();
    if (entry && key && !tools.has(key)) tools.set(key, entry);
    if (tools.size === maxTools) break;
  }
  if (tools.size === 0) return sharedResult(t);
  const entries = [...tools.values()];
  return {
    tools: entries,
    fields: entries.map(({ title, description }) => ({ label: title, value: description })),
  };
}
