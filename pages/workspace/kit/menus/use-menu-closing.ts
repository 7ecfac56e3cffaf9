import { useEffect } from "react";
import { isPreviewPress } from "../preview-press.ts";

/** Areas that scroll. A menu would stay behind when what it belongs to moves away. */
const scrollAreas = [
  "dialog",
  "share-dialog-body",
  "question-body-scroll",
  "settings-content",
  "conversation",
  "sidebar-scroll",
  "canvas-code-scroll",
  "canvas-table-wrap",
  "canvas-markdown-paper",
  "canvas-docx-stage",
  "canvas-deck-rail",
  "canvas-deck-stage",
  "canvas-file-strip",
  "canvas-open-tabs",
]
  .map((name) => `.${name}`)
  .join(", ");

const ownLayers = ".popover, .zundra-tooltip";

/** Closes the menu as soon as the user turns to something else. */
export function useMenuClosing(anchor: HTMLElement, close: () => void): void {
  useEffect(() => {
    const onPress = ({ target }: Event) => {
      if (!(target instanceof Element)) return;
      if (!target.closest(ownLayers) && !anchor.contains(target)) close();
    };
    const onMessage = (event: MessageEvent) => {
      if (isPreviewPress(event)) close();
    };
    const scroller = anchor.closest(scrollAreas);

    document.addEventListener("pointerdown", onPress, true);
    document.addEventListener("mousedown", onPress, true);
    window.addEventListener("message", onMessage);
    window.addEventListener("resize", close);
    window.addEventListener("blur", close);
    scroller?.addEventListener("scroll", close);
    return () => {
      document.removeEventListener("pointerdown", onPress, true);
      document.removeEventListener("mousedown", onPress, true);
      window.removeEventListener("message", onMessage);
      window.removeEventListener("resize", close);
      window.removeEventListener("blur", close);
      scroller?.removeEventListener("scroll", close);
    };
  }, [anchor, close]);
}
