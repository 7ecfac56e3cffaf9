import { type KeyboardEvent, type MouseEvent, type PointerEvent, useRef } from "react";
import type { CanvasItem } from "../facts/artifacts/canvas-item.ts";
import { type CanvasSurface, MAX_STAGE_WIDTH, minChatColumnWidth } from "../facts/layout-rules.ts";
import { isRightToLeft } from "../kit/direction.ts";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";
import { mainWidth, shellWidth } from "./panel-width.ts";

const limits: Readonly<Record<CanvasSurface, readonly [least: number, most: number]>> = {
  drawer: [320, 560],
  stage: [360, MAX_STAGE_WIDTH],
};

const keyStep = 16;
/** Whoever makes the panel narrower than this wants it closed. */
const closingWidth = 220;
/** What a double click leaves the conversation, and how much the panel must win by it. */
const enlarging = { chat: 400, gain: 24 };

const clamp = (value: number, least: number, most: number) =>
  Math.round(Math.max(least, Math.min(most, value)));

/** Towards the conversation the panel grows. */
const inward = (element: Element) => (isRightToLeft(element) ? 1 : -1);

const roomBesideChat = () => {
  const main = mainWidth();
  return main > 0 ? Math.round(main - minChatColumnWidth(main)) : MAX_STAGE_WIDTH;
};

interface Drag {
  startX: number;
  startWidth: number;
  width: number;
  isClosing: boolean;
}

interface PanelResizerProps {
  width: number;
  surface: CanvasSurface;
  kind: CanvasItem["kind"];
}

/** The edge of the panel, which can be drawn to make it wider. */
export function PanelResizer({ width, surface, kind }: PanelResizerProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const drag = useRef<Drag>(null);
  const [least, most] = limits[surface];

  const commit = (next: number) => {
    const main = mainWidth();
    const ratio = surface === "stage" && main > 0 ? next / main : undefined;
    store.canvas.resizeCanvas(surface, next, ratio, { shellWidth: shellWidth(), kind });
  };

  const begin = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = {
      startX: event.clientX,
      startWidth: width,
      width,
      isClosing: false,
    };
    document.body.classList.add("resizing");
  };
  const move = (event: PointerEvent<HTMLElement>) => {
    const { current } = drag;
    const slot = event.currentTarget.closest<HTMLElement>(".canvas-panel-slot");
    if (!current || !slot) return;
    const way = (event.clientX - current.startX) * inward(event.currentTarget);
    const wanted = current.startWidth + way;
    const narrowest = Math.min(least, Math.round(mainWidth() * 0.36));
    const widest = Math.max(narrowest, Math.min(most, roomBesideChat()));
    current.isClosing = wanted < closingWidth;
    slot.toggleAttribute("data-close-snap", current.isClosing);
    const next = clamp(wanted, narrowest, widest);
    // Nothing is drawn anew on the way, and who closes the panel has chosen no width.
    slot.style.setProperty("--stage-w", `${next}px`);
    if (!current.isClosing) current.width = next;
  };
  const end = (event: PointerEvent<HTMLElement>) => {
    const { current } = drag;
    drag.current = null;
    if (!current) return;
    document.body.classList.remove("resizing");
    const slot = event.currentTarget.closest<HTMLElement>(".canvas-panel-slot");
    slot?.removeAttribute("data-close-snap");
    slot?.style.setProperty("--stage-w", `${current.startWidth}px`);
    event.currentTarget.blur();
    if (current.isClosing) store.canvas.closeCanvas();
    else if (current.width !== current.startWidth) commit(current.width);
  };

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== "ArrowLeft" && event.key !== "ArrowRight") return;
    event.preventDefault();
    const way = event.key === "ArrowRight" ? keyStep : -keyStep;
    const widest = Math.max(least, Math.min(most, roomBesideChat()));
    commit(clamp(width + way * inward(event.currentTarget), least, widest));
  };

  const reset = (event: MouseEvent<HTMLElement>) => {
    event.currentTarget.blur();
    if (event.altKey) {
      store.canvas.resetLayout({ includeWindow: false });
      return;
    }
    const { userStageWidth, userStageRatio } = store.getSnapshot();
    const isAutomatic = surface === "stage" && !userStageWidth && !userStageRatio;
    const main = mainWidth();
    const chat = Math.max(minChatColumnWidth(main), enlarging.chat);
    const larger = clamp(main - chat, least, most);
    if (isAutomatic && main > 0 && larger - width >= enlarging.gain) commit(larger);
    else store.canvas.resetCanvasSurfaceWidth(surface);
  };

  return (
    <div
      className="canvas-resizer"
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- this one can be moved
      role="separator"
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- and takes keys
      tabIndex={0}
      aria-label={t("canvas.resize")}
      aria-orientation="vertical"
      aria-valuemin={least}
      aria-valuemax={most}
      aria-valuenow={width}
      onPointerDown={begin}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
      onLostPointerCapture={end}
      onKeyDown={onKeyDown}
      onDoubleClick={reset}
    />
  );
}
