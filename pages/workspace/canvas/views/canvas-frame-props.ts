import type { CanvasRenderRequest } from "../../../sandboxes/canvas-messages.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";

export interface CanvasFrameProps extends Pick<
  CanvasRenderRequest,
  "kind" | "source" | "viewport" | "zoom"
> {
  /** Another one makes the frame anew. */
  reloadKey: number;
  fragment?: string | undefined;
  /** It stands in a conversation: as high as what it shows. */
  autoHeight?: boolean | undefined;
  item?: CanvasItem | undefined;
  /** A link to another file was pressed. */
  onNavigate?: ((href: string) => void) | undefined;
  /** The reader has chosen another kind of chart. */
  onChartTypeChange?: ((type: string) => void) | undefined;
}
