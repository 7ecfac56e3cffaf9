import type { ArtifactKind, CanvasItem } from "./canvas-item.ts";
import type { CanvasViewMode } from "./canvas-items.ts";

/** What the stage can draw, and not only name. */
const drawn: ReadonlySet<ArtifactKind> = new Set(["markdown", "html", "svg", "mermaid"]);

/** These are drawn from their file, and not from a text. */
const media: ReadonlySet<ArtifactKind> = new Set(["image", "audio", "video"]);

/** These have a view of their own, and no text. */
const viewed: ReadonlySet<ArtifactKind> = new Set([
  "side-question",
  "schedule",
  "project",
  "directory",
  "web",
]);

/** Kinds that are more than their text, whether they can be drawn or not. */
const isText = ({ kind, content }: CanvasItem) =>
  Boolean(content) && !media.has(kind) && !["xlsx", "docx", "pptx", "pdf"].includes(kind);

/** How an item can be looked at, the best way first; nothing when it can only be named. */
export function stageModes(item: CanvasItem): CanvasViewMode[] {
  const { kind, diff } = item;
  if (viewed.has(kind)) return ["preview"];
  return [
    ...(media.has(kind) || (drawn.has(kind) && item.content) ? (["preview"] as const) : []),
    ...(diff || (kind === "diff" && item.content) ? (["diff"] as const) : []),
    ...(isText(item) && kind !== "diff" ? (["code"] as const) : []),
  ];
}
