import type { Translate } from "@zundra/localization/strings";
import { surfaceTools } from "./surface-tools.ts";
import type { IconName } from "../icons/icon-drawings.ts";
import { shortToolName, zundraToolShortName } from "./tool-call.ts";

type ToolWord = readonly [key: string, icon: IconName];

/** Tools of ours that agents mention while they think, by text key and icon. */
const thinkingTools = new Map<string, ToolWord>([
  ["web_search", ["webResearch", "search"]],
  ["search_places", ["places", "mapPin"]],
  ["read_url", ["readPages", "file"]],
  ["search_web", ["webSearch", "search"]],
  ["read_url_content", ["readPage", "file"]],
  ["search_images", ["imageSearch", "image"]],
  ["search_video", ["videoSearch", "film"]],
  ["search_audio", ["audioSearch", "audio"]],
  ["generate_image", ["generateImage", "image"]],
  ["edit_image", ["editImage", "image"]],
  ["render_chart", ["renderChart", "chart"]],
  ["render_dashboard", ["renderDashboard", "chart"]],
  ["generate_podcast", ["generatePodcast", "audio"]],
  ["schedule_task", ["scheduleTask", "clock"]],
  ["google_workspace", ["googleWorkspace", "globe"]],
  ["read_document", ["readDocuments", "file"]],
  ["inspect_images", ["inspectImages", "eye"]],
  ["inspect_video", ["inspectVideo", "film"]],
  ["inspect_audio", ["inspectAudio", "audio"]],
]);

/** What the word for a tool is in a text; outside thoughts "web_search" may be anybody's function. */
export function toolWordOf(name: string, inThoughts: boolean): ToolWord | undefined {
  const bare = shortToolName(name);
  return surfaceTools.get(bare) ?? (inThoughts ? thinkingTools.get(bare) : undefined);
}

const nameInText = new RegExp(
  String.raw`(?<![\w./:\\-])(?:mcp_[a-z\d_]+|zundra_(?:tools|media)[./:][a-z]\w*)` +
    String.raw`(?![\w/\\-]|\.[a-z\d])`,
  "gi",
);

/** A text in which our tools have the names that users know. */
export function withToolNames(text: string, t: Translate): string {
  if (!/mcp_|zundra_/i.test(text)) return text;
  return text.replace(nameInText, (name) => {
    const bare = zundraToolShortName(name);
    if (!bare) return name;
    const word = surfaceTools.get(bare) ?? thinkingTools.get(bare);
    return word ? t(`toolName.${word[0]}`) : bare;
  });
}
