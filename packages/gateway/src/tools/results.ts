import type { ToolCallResult, ToolPart } from "@zundra/protocol/tool-results";
import { isRecord } from "@zundra/protocol/values";

type Fields = Record<string, unknown>;

/** What a tool that works in a window has seen: the words as text, the picture as picture. */
function windowResult({ screenshot, ...answer }: Fields): ToolCallResult {
  const content: ToolPart[] = [{ type: "text", text: JSON.stringify(answer) }];
  if (!isRecord(screenshot)) return { content, structuredContent: answer };
  const { data, mimeType = "image/png", ...size } = screenshot;
  if (typeof data === "string" && typeof mimeType === "string") {
    content.push({ type: "image", data, mimeType });
  }
  return { content, structuredContent: { ...answer, screenshot: size } };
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
