import type { ToolCallResult, ToolPart } from "@zundra/protocol/tool-results";
import { isRecord } from "@zundra/protocol/values";

type Fields = Record<string, unknown>;

/** What a tool that works in a window has seen: the words as text, the picture as picture. */
function windowResult({ screenshot, ...answer }: Fields): ToolCallResult {
  const { data, mimeType = "image/png", ...size } = isRecord(screenshot) ? screenshot : {};
  const structuredContent = { ...answer, ...(isRecord(screenshot) && { screenshot: size }) };
  const content: ToolPart[] = [{ type: "text", text: JSON.stringify(structuredContent) }];
  if (typeof data === "string" && typeof mimeType === "string") {
    content.push({ type: "image", data, mimeType });
  }
  return { content, structuredContent };
}

export const browserToolResult = windowResult;
export const computerToolResult = windowResult;

/** Google's suggestions are for the screen alone: they are a page of their own. */
export function omitSearchSuggestions({
  searchSuggestions: _suggestions,
  ...entry
}: Fields): Fields {
  return entry;
}
