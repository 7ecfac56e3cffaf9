import type { Translate } from "@zundra/localization/strings";
import { formatMention } from "@zundra/protocol/mentions";
import type { ContextReference } from "@zundra/protocol/records/attachment";
import { withoutOwnFolders } from "../../facts/artifacts/artifact-paths.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";

function linesOf({ kind, lineRange }: CanvasItem): string {
  if (!lineRange || kind === "image") return "";
  const { start, end = start } = lineRange;
  return end === start ? `#L${start}` : `#L${start}-L${end}`;
}

/** The words that stand for an item in a message. */
export function mentionOf(item: CanvasItem, translate: Translate): string {
  const { filePath, url, title } = item;
  if (filePath) return formatMention(withoutOwnFolders(filePath) + linesOf(item));
  return url ? `[${title || url}](${url})` : translate("canvas.reference", { title });
}

/** The item in a message, with what was selected in it. */
export function quotation(mention: string, { language = "" }: CanvasItem, selection = ""): string {
  const quoted = selection.trim();
  return quoted ? `${mention}\n\`\`\`${language}\n${quoted}\n\`\`\`` : `${mention} `;
}

/** So that the agent gets the file, and not only its name. */
export function fileReference({ lineRange }: CanvasItem, token: string): ContextReference {
  const { start, end = start } = lineRange ?? {};
  return { kind: "file", token, ...(start && { startLine: start, endLine: end }) };
}
