import {
  ownToolName,
  zundraSearchTools,
  zundraStructuredResultTools,
} from "@zundra/protocol/tool-names";

/** Tools of the engine's own that it reports as done before their results are there. */
export const zundraNativeResultTools: ReadonlySet<string> = new Set([
  ...zundraSearchTools,
  "read_url",
  "read_url_content",
  "view_content_chunk",
  "ask_question",
]);

/** Those, and our own tools whose results are records. */
export const isZundraResultTool = (tool: string): boolean =>
  zundraNativeResultTools.has(tool) || zundraStructuredResultTools.has(ownToolName(tool) ?? "");
