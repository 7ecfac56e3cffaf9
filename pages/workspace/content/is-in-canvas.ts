import { useWorkspaceValue } from "../store/workspace-context.tsx";

/** Whether the canvas shows an item at the moment. */
export const useIsInCanvas = (id: string): boolean =>
  useWorkspaceValue(({ canvasOpen, canvasItem }) => canvasOpen && canvasItem?.id === id);
