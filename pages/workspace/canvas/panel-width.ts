import { useMemo, useSyncExternalStore } from "react";
import type { CanvasItem } from "../facts/artifacts/canvas-item.ts";
import { baseStageWidth, canvasSurfaceFor, stageLayout } from "../facts/layout-rules.ts";
import { canvasPanelWidth } from "../store/canvas/canvas-widths.ts";
import { useWorkspace } from "../store/workspace-context.tsx";

/** As wide as conversation and canvas are together. */
export const mainWidth = () => Math.round(document.getElementById("main")?.clientWidth ?? 0);
export const shellWidth = () =>
  document.getElementById("app")?.clientWidth || Math.round(window.innerWidth);

/** Smaller changes come from rounding. */
const tolerance = 2;

function createWidthReader() {
  let last = mainWidth();
  return () => {
    const now = mainWidth();
    if (Math.abs(now - last) >= tolerance) last = now;
    return last;
  };
}

function onMainResize(changed: () => void): () => void {
  const main = document.getElementById("main");
  if (!main) return () => {};
  const observer = new ResizeObserver(changed);
  observer.observe(main);
  return () => observer.disconnect();
}

/** The widest kind among the tabs keeps its room, so that changing tabs doesn't move the chat. */
function widestKind(tabs: readonly CanvasItem[], kind: CanvasItem["kind"], stageWidth: number) {
  if (stageWidth <= baseStageWidth(kind)) return undefined;
  return tabs
    .map((tab) => tab.kind)
    .filter((other) => canvasSurfaceFor(other) === "stage")
    .toSorted((a, b) => baseStageWidth(b) - baseStageWidth(a))[0];
}

/** How wide the panel is to be, in pixels. */
export function usePanelWidth({ kind }: CanvasItem): number {
  const { snapshot } = useWorkspace();
  const read = useMemo(() => createWidthReader(), []);
  const main = useSyncExternalStore(onMainResize, read);
  const { canvasTabs, userStageRatio, userStageWidth, userStageRefWidth } = snapshot;
  const { userStageCustomTier, userDrawerWidth, stageWidth, drawerWidth } = snapshot;
  const own = { userStageWidth, userStageCustomTier, userDrawerWidth };
  const isStage = canvasSurfaceFor(kind) === "stage";
  const widest = isStage ? widestKind(canvasTabs, kind, stageWidth) : undefined;
  const isWider = widest && baseStageWidth(widest) > baseStageWidth(kind);
  const widths = { ...own, stageWidth, drawerWidth };
  return stageLayout({
    ...own,
    kind,
    mainWidth: main,
    shellWidth: shellWidth(),
    baseWidthPx: canvasPanelWidth(widths, isWider ? widest : kind),
    userStageRatio,
    userStageRefWidth,
    preserveHighWaterKind: widest,
  });
}
