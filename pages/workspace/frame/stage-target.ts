import { previewableArtifactKind } from "../canvas/artifact-kinds.ts";
import type { CanvasItem } from "../canvas/canvas-item.ts";
import { extractChatArtifacts } from "../canvas/chat-artifacts.ts";
import { canvasSurfaceFor } from "../layout-rules.ts";
import type { WorkspaceSnapshot } from "../store/snapshot.ts";
import type { WorkspaceController } from "../store/workspace-controller.ts";

type Shown = Pick<WorkspaceSnapshot, "canvasOpen" | "canvasItem" | "canvasTabs" | "selected">;

/** What is worth more than a look at its text. */
const isShowpiece = ({ kind }: CanvasItem) =>
  previewableArtifactKind(kind) || kind === "web" || kind === "csv";

const isOnStage = ({ kind }: CanvasItem) => canvasSurfaceFor(kind) === "stage";

/** What was opened for another chat isn't brought back. */
const isOfChat = ({ chatId }: CanvasItem, selected: string | null) =>
  !chatId || selected === null || chatId === selected;

export const isStageShown = ({ canvasOpen, canvasItem }: Shown): boolean =>
  canvasOpen && canvasItem !== null && isOnStage(canvasItem);

/** What the stage was showing, or could show. */
export function stageItem({ canvasItem, canvasTabs, selected }: Shown): CanvasItem | undefined {
  return [canvasItem, ...canvasTabs].find(
    (item): item is CanvasItem => item !== null && isOnStage(item) && isOfChat(item, selected),
  );
}

/** Opens the stage with what is most likely wanted, or closes it. */
export function toggleStage({
  canvas,
  getSnapshot,
}: Pick<WorkspaceController, "canvas" | "getSnapshot">): void {
  const snapshot = getSnapshot();
  const artifacts = snapshot.chat ? extractChatArtifacts(snapshot.chat) : [];
  const target = stageItem(snapshot) ?? artifacts.findLast(isShowpiece) ?? artifacts.at(-1);
  if (isStageShown(snapshot)) canvas.closeCanvas();
  else if (target) canvas.openCanvasEntry(target);
}
