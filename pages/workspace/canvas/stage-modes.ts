import type { ArtifactKind, CanvasItem } from "./canvas-item.ts";
import type { CanvasViewMode } from "./canvas-items.ts";

/** What the stage can draw, and not only name. */
const drawn: ReadonlySet<ArtifactKind> = new Set(["markdown", "html", "svg", "image", "mermaid"]);

/** Kinds that are more than their text, whether they can be drawn or not. */
const isText = ({ kind, content }: CanvasItem) =>
  Boolean(content) && !["xlsx", "docx", "pptx", "pdf", "directory", "image"].includes(kind);

/** How an item can be looked at, the best way first; nothing when it can only be named. */
export function stageModes(item: CanvasItem): CanvasViewMode[] {
  const { kind, diff } = item;
  if (kind === "side-question") return ["preview"];
  return [
    ...(drawn.has(kind) && (item.content || kind === "image") ? (["preview"] as const) : []),
    ...(diff || (kind === "diff" && item.content) ? (["diff"] as const) : []),
    ...(isText(item) && kind !== "diff" ? (["code"] as const) : []),
  ];
}
