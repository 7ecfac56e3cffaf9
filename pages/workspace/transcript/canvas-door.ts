import type { CanvasTab, CanvasViewMode } from "../canvas/canvas-items.ts";
import type { WorkspaceSnapshot } from "../store/snapshot.ts";
import { useWorkspaceValue } from "../store/workspace-context.tsx";
import type { WorkspaceController } from "../store/workspace-controller.ts";

/** What the transcript opens beside the chat. */
export interface OpenedItem extends CanvasTab {
  title: string;
  content?: string | undefined;
  language?: string | undefined;
  dataUrl?: string | undefined;
}

export interface OpenedFile {
  title?: string | undefined;
  turnId?: string | undefined;
  viewMode?: CanvasViewMode | undefined;
  literalPath?: boolean | undefined;
  lineRange?: { start: number; end?: number } | undefined;
}

interface CanvasDoor {
  openCanvas: (item: OpenedItem, viewMode?: CanvasViewMode) => unknown;
  openCanvasFile: (chatId: string, path: string, options?: OpenedFile) => unknown;
}

/** The canvas of the store; nothing where a page has none. */
export const canvasOf = (store: WorkspaceController): CanvasDoor | undefined =>
  "canvas" in store ? (store.canvas as CanvasDoor) : undefined;

type Shown = WorkspaceSnapshot & {
  canvasOpen?: boolean;
  canvasItem?: CanvasTab | null;
  canvasViewMode?: CanvasViewMode;
};

export const canvasViewModeOf = (store: WorkspaceController): CanvasViewMode | undefined =>
  (store.getSnapshot() as Shown).canvasViewMode;

/** Whether the canvas shows an item at the moment. */
export const useIsInCanvas = (id: string): boolean =>
  useWorkspaceValue(
    ({ canvasOpen, canvasItem }: Shown) => canvasOpen === true && canvasItem?.id === id,
  );
