import { useSyncExternalStore } from "react";
import { stageLayout } from "../layout-rules.ts";
import { canvasPanelWidth } from "../store/canvas/canvas-widths.ts";
import { useWorkspace } from "../store/workspace-context.tsx";

/** As wide as conversation and stage are together. */
const mainWidth = () => document.getElementById("main")?.clientWidth ?? 0;

function onMainResize(changed: () => void): () => void {
  const main = document.getElementById("main");
  if (!main) return () => {};
  const observer = new ResizeObserver(changed);
  observer.observe(main);
  return () => observer.disconnect();
}

/** How wide the panel is to be, in pixels. */
export function useStageWidth(): number {
  const { snapshot } = useWorkspace();
  const main = useSyncExternalStore(onMainResize, mainWidth);
  const { canvasItem, userStageRatio, userStageWidth, userStageRefWidth } = snapshot;
  const { userStageCustomTier, userDrawerWidth, stageWidth, drawerWidth } = snapshot;
  const kind = canvasItem?.kind ?? "code";
  const widths = {
    userStageWidth,
    userStageCustomTier,
    userDrawerWidth,
    stageWidth,
    drawerWidth,
  };
  return stageLayout({
    ...widths,
    kind,
    mainWidth: main,
    shellWidth: window.innerWidth,
    baseWidthPx: canvasPanelWidth(widths, kind),
    userStageRatio,
    userStageRefWidth,
  });
}
