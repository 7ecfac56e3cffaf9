import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import { isRightToLeft } from "../kit/direction.ts";
import { canvasSurfaceFor, MAX_STAGE_WIDTH } from "../layout-rules.ts";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";

const step = 20;

/** Towards the conversation the panel grows. */
const inward = (element: Element) => (isRightToLeft(element) ? 1 : -1);

/** The edge of the panel, which can be drawn to make it wider. */
export function StageResizer({ width }: { width: number }) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const drag = useRef<{ startX: number; startWidth: number }>(null);
  const kind = snapshot.canvasItem?.kind ?? "code";
  const surface = canvasSurfaceFor(kind);

  const resize = (next: number) => {
    const main = document.getElementById("main")?.clientWidth ?? window.innerWidth;
    const about = { shellWidth: window.innerWidth, kind };
    store.canvas.resizeCanvas(surface, next, next / main, about);
  };
  const begin = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { startX: event.clientX, startWidth: width };
    document.body.classList.add("resizing");
  };
  const move = (event: PointerEvent<HTMLElement>) => {
    const { current } = drag;
    if (!current) return;
    const way = (event.clientX - current.startX) * inward(event.currentTarget);
    resize(current.startWidth + way);
  };
  const end = () => {
    drag.current = null;
    document.body.classList.remove("resizing");
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== "ArrowLeft" && event.key !== "ArrowRight") return;
    event.preventDefault();
    const way = event.key === "ArrowRight" ? step : -step;
    resize(width + way * inward(event.currentTarget));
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
      aria-valuemin={surface === "drawer" ? 320 : 360}
      aria-valuemax={surface === "drawer" ? 560 : MAX_STAGE_WIDTH}
      aria-valuenow={width}
      onPointerDown={begin}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
      onLostPointerCapture={end}
      onKeyDown={onKeyDown}
      onDoubleClick={() => store.canvas.resetCanvasSurfaceWidth(surface)}
    />
  );
}
