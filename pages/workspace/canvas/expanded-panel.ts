import { type RefObject, useEffect } from "react";
import { openLayers } from "../kit/overlay-layers.ts";
import { useWorkspace } from "../store/workspace-context.tsx";

/** Nothing else on the page wants the key. */
const isPageFree = () =>
  !document.fullscreenElement && !document.pointerLockElement && openLayers().length === 0;

/** Escape brings the conversation back beside the panel. */
export function useEscapeFromExpanded(
  panel: RefObject<HTMLElement | null>,
  restore: () => void,
): void {
  const { store, snapshot } = useWorkspace();
  const { canvasExpanded } = snapshot;
  useEffect(() => {
    if (!canvasExpanded) return undefined;
    const onKeyDown = (event: KeyboardEvent) => {
      const { key, repeat, isComposing, altKey, ctrlKey, metaKey, shiftKey } = event;
      const isPlain = !altKey && !ctrlKey && !metaKey && !shiftKey && !repeat && !isComposing;
      if (key !== "Escape" || !isPlain || event.defaultPrevented || !isPageFree()) return;
      event.preventDefault();
      restore();
    };
    /** The key was pressed in a page of the web, or in a frame. */
    const onPreviewEscape = (browserId?: string) => {
      const stage = panel.current?.querySelector<HTMLElement>(".canvas-browser-stage");
      const { activeElement } = document;
      const isInFrame =
        activeElement?.tagName === "IFRAME" && panel.current?.contains(activeElement) === true;
      const isOurs = browserId ? stage?.dataset.browserId === browserId : isInFrame;
      if (isOurs && isPageFree()) restore();
    };
    window.addEventListener("keydown", onKeyDown);
    const stop = store.api?.app?.onPreviewEscape?.(onPreviewEscape);
    return () => {
      window.removeEventListener("keydown", onKeyDown);
      stop?.();
    };
  }, [store, panel, canvasExpanded, restore]);
}
