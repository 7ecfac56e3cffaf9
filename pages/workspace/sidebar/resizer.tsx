import { useRef } from "react";
import type { KeyboardEvent, PointerEvent } from "react";
import {
  canvasSurfaceFor,
  defaultSidebarWidth,
  minChatColumnWidth,
} from "../facts/layout-rules.ts";
import { isRightToLeft } from "../kit/direction.ts";
import { useTranslation } from "../store/language.tsx";
import type { WorkspaceSnapshot } from "../store/snapshot.ts";
import { useWorkspace } from "../store/workspace-context.tsx";

const narrowest = 240;
const widest = 384;
/** Drawn smaller than this, the sidebar closes. */
const closingWidth = 156;

type Beside = Pick<WorkspaceSnapshot, "canvasOpen" | "canvasItem">;

/** How wide the sidebar may be, so that what lies beside it has room. */
export function maxSidebarWidth({ canvasOpen, canvasItem }: Beside, windowWidth: number): number {
  const base = windowWidth <= 880 ? 244 : windowWidth <= 1080 ? 268 : widest;
  if (!canvasOpen || !canvasItem) return base;
  const canvas = canvasSurfaceFor(canvasItem.kind) === "drawer" ? 320 : 360;
  const chat = minChatColumnWidth(windowWidth - narrowest);
  return Math.max(narrowest, Math.min(base, windowWidth - chat - canvas));
}

interface Drag {
  startX: number;
  startWidth: number;
  /** The last one that the sidebar could have. */
  width: number;
  closes: boolean;
}

/** Until the drag ends, only the page hears of it. */
function draw(width: number | undefined): void {
  const app = document.getElementById("app");
  app?.style.setProperty("--sidebar-w", `${width ?? 0}px`);
  app?.toggleAttribute("data-sidebar-snap-collapsed", width === undefined);
}

const forward = (element: Element) => (isRightToLeft(element) ? -1 : 1);

/** The edge of the sidebar: drawn far enough inwards, it closes it. */
export function SidebarResizer() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { sidebarWidth } = snapshot;
  const drag = useRef<Drag>(null);
  const bounded = (width: number) => {
    const bound = maxSidebarWidth(store.getSnapshot(), window.innerWidth);
    return Math.max(narrowest, Math.min(bound, Math.round(width)));
  };

  const begin = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    const width = store.getSnapshot().sidebarWidth;
    drag.current = { startX: event.clientX, startWidth: width, width, closes: false };
    document.body.classList.add("resizing");
  };
  const move = (event: PointerEvent<HTMLElement>) => {
    const { current } = drag;
    if (!current) return;
    const way = (event.clientX - current.startX) * forward(event.currentTarget);
    current.closes = current.startWidth + way < closingWidth;
    if (!current.closes) current.width = bounded(current.startWidth + way);
    draw(current.closes ? undefined : current.width);
  };
  const end = (event: PointerEvent<HTMLElement>) => {
    const { current } = drag;
    if (!current) return;
    drag.current = null;
    document.body.classList.remove("resizing");
    event.currentTarget.blur();
    draw(current.closes ? current.startWidth : current.width);
    if (current.closes) store.ui.showSidebar(false);
    else if (current.width !== current.startWidth) store.ui.setUi({ sidebarWidth: current.width });
  };

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== "ArrowLeft" && event.key !== "ArrowRight") return;
    event.preventDefault();
    const way = (event.key === "ArrowRight" ? 10 : -10) * forward(event.currentTarget);
    store.ui.setUi({ sidebarWidth: bounded(store.getSnapshot().sidebarWidth + way) });
  };

  return (
    <div
      className="sidebar-resizer"
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- this one can be moved
      role="separator"
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- and takes keys
      tabIndex={0}
      aria-label={t("shell.resizeSidebar")}
      aria-orientation="vertical"
      aria-valuemin={narrowest}
      aria-valuemax={widest}
      aria-valuenow={sidebarWidth}
      onPointerDown={begin}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
      onLostPointerCapture={end}
      onKeyDown={onKeyDown}
      onDoubleClick={(event) => {
        if (event.altKey) store.canvas.resetLayout({ includeWindow: false });
        else store.ui.setUi({ sidebarWidth: defaultSidebarWidth() });
      }}
    />
  );
}
