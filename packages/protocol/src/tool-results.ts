import { bareToolName, zundraSearchTools } from "./tool-names.ts";
import { isRecord, recordsIn, textOf } from "./values.ts";

export interface ToolTextPart {
  type: "text";
  text: string;
}

export interface ToolImagePart {
  type: "image";
  /** Base64. */
  data: string;
  mimeType: string;
}

export type ToolPart = ToolTextPart | ToolImagePart;

/** What one of the program's own tools answers. */
export interface ToolCallResult {
  content: ToolPart[];
  /** The tool's output as a record; the transcript shows it. */
  structuredContent?: Record<string, unknown>;
  isError?: boolean;
  /** What the agent should know of its call, beside the answer. */
  note?: string;
  /** What other chats wrote to the calling one: the agent gets it as the last text. */
  mail?: string;
}

/** The engine's words for an added and a removed line of a change; any other line is context. */
export const LINE_ACTION_INSERT = "LINE_ACTION_INSERT";
export const LINE_ACTION_DELETE = "LINE_ACTION_DELETE";

/** The record that a tool answered beside its text, if it did. */
export function structuredContentOf(result: unknown): Record<string, unknown> | undefined {
  const content = isRecord(result) ? result.structuredContent : undefined;
  return isRecord(content) ? content : undefined;
}

const textIn = (result: unknown): string =>
  typeof result === "string"
    ? result
    : textOf(
        recordsIn(isRecord(result) ? result.content : undefined).find(({ text }) => text)?.text,
      );

export interface SearchPayload extends Record<string, unknown> {
  query: string;
  text: string;
  sources: { url: string; title: string }[];
}

/** What a web search has found, whether its result is a record or only the text of one. */
export function zundraSearchPayload(result: unknown): SearchPayload {
  const written = textIn(result);
  const payload = structuredContentOf(result) ?? parsedRecord(written) ?? { text: written };
  const sources = recordsIn(payload.sources).flatMap(({ url, title }) =>
    typeof url === "string" && url ? { url, title: textOf(title) } : [],
  );
  return { query: textOf(payload.query), text: textOf(payload.text), sources };
}

function parsedRecord(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** Whether a tool's result holds something. Engines report some calls as done before they tell what came of them. */
export function hasZundraToolResult(tool: string, result: unknown): boolean {
  if (zundraSearchTools.has(bareToolName(tool))) {
    const { text, sources } = zundraSearchPayload(result);
    return text.trim() !== "" || sources.length > 0;
  }
  return textIn(result).trim() !== "" || Object.keys(structuredContentOf(result) ?? {}).length > 0;
}
