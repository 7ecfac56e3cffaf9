import { isRecord } from "./values.ts";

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
