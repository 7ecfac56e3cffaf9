import { stageItemsOfChat } from "../canvas/chat-items.ts";
import { previewableArtifactKind } from "../facts/artifacts/artifact-kinds.ts";
import type { CanvasItem } from "../facts/artifacts/canvas-item.ts";
import { projectPreviewItem } from "../facts/artifacts/canvas-items.ts";
import { extractChatArtifacts } from "../facts/artifacts/chat-artifacts.ts";
import { canvasSurfaceFor } from "../facts/layout-rules.ts";
import { previewProjectForPath } from "../facts/paths/workspace-paths.ts";
import type { WorkspaceSnapshot } from "../store/snapshot.ts";
import type { WorkspaceController } from "../store/workspace-controller.ts";

type Shown = Pick<WorkspaceSnapshot, "canvasOpen" | "canvasItem" | "canvasTabs" | "selected">;
type Store = Pick<WorkspaceController, "canvas" | "previews" | "getSnapshot">;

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
export function toggleStage(store: Store): void {
  const { canvas, getSnapshot } = store;
  const target = isStageShown(getSnapshot()) ? undefined : likelyTarget(store);
  if (target) canvas.openCanvasEntry(target);
  else if (isStageShown(getSnapshot())) canvas.closeCanvas();
}

function likelyTarget({ canvas, previews, getSnapshot }: Store): CanvasItem | undefined {
  const snapshot = getSnapshot();
  const { chat, selected, projectPreviews = [] } = snapshot;
  const artifacts = chat ? extractChatArtifacts(chat) : [];
  const [project, ...others] = projectPreviews;
  const onlyProject = others.length === 0 ? project : undefined;
  return (
    stageItem(snapshot) ??
    canvas.preferredProjectPreview() ??
    showpieceOf(artifacts, snapshot, previews.projectList) ??
    (onlyProject && projectPreviewItem(onlyProject, selected ?? undefined)) ??
    (project && previews.projectList()) ??
    artifacts.at(-1) ??
    stageItemsOfChat(snapshot).at(-1)
  );
}

/** The newest; a page of a project stands for the project, unless its turn has made something else, too. */
function showpieceOf(
  artifacts: readonly CanvasItem[],
  { projectPreviews = [], selected }: WorkspaceSnapshot,
  projectList: () => CanvasItem,
): CanvasItem | undefined {
  const showpieces = artifacts.filter(isShowpiece);
  const newest = showpieces.at(-1);
  const projectOf = ({ filePath }: CanvasItem) =>
    filePath ? previewProjectForPath(projectPreviews, filePath, true) : undefined;
  const project = newest && projectOf(newest);
  if (!project) return newest;
  const ofTurn = showpieces.filter(({ turnId }) => turnId === newest.turnId);
  const other = ofTurn.findLast((item) => item.kind !== "web" && !projectOf(item));
  if (other) return other;
  const isOne = new Set(ofTurn.map(projectOf).filter(Boolean)).size === 1;
  return isOne ? projectPreviewItem(project, selected ?? undefined) : projectList();
}
