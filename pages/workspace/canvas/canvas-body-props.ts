import type { ArtifactGroup } from "../facts/artifacts/artifact-groups.ts";
import type { CanvasItem } from "../facts/artifacts/canvas-item.ts";
import type { CanvasViewMode } from "../facts/artifacts/canvas-items.ts";

export interface CanvasBodyProps {
  item: CanvasItem;
  mode: CanvasViewMode;
  /** What belongs together with the item, if anything does. */
  group?: ArtifactGroup | undefined;
}
