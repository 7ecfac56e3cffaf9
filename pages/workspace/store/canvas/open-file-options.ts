import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import type { CanvasViewMode } from "../../facts/artifacts/canvas-items.ts";

/** What the maker of a file's tab knows already. */
export interface OpenFileOptions extends Partial<
  Pick<
    CanvasItem,
    | "title"
    | "subtitle"
    | "language"
    | "content"
    | "diff"
    | "turnId"
    | "history"
    | "lineRange"
    | "chartType"
    | "parentDirectory"
    | "imageReadId"
  >
> {
  viewMode?: CanvasViewMode;
  /** The path is a path to its end, without a line. */
  literalPath?: boolean;
  /** Nobody has asked for it. */
  automatic?: boolean;
}
