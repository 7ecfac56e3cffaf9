import { type KeyboardEvent, type PointerEvent, type ReactNode, useEffect, useRef } from "react";
import { nextLarger, nextSmaller, wheelZoom, zoomed } from "../../content/images/lightbox-zoom.ts";
import { usePanelTools, wholeView } from "../panel-tools.ts";
import { smallestZoom } from "../canvas-header.tsx";

interface ZoomStageProps {
  className: string;
  label: string;
  children: ReactNode;
}

const doubleClickZoom = 200;
const dragThreshold = 2;
const keyWay = 48;

const arrows: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [keyWay, 0],
  ArrowRight: [-keyWay, 0],
  ArrowUp: [0, keyWay],
  ArrowDown: [0, -keyWay],
};

const isControl = ({ target }: { target: EventTarget }) =>
  target instanceof Element && target.closest("button, a") !== null;

/** A picture that can be enlarged and moved: by wheel, pointer and keys. */
export function ZoomStage({ className, label, children }: ZoomStageProps) {
  const { view, setView } = usePanelTools();
  const stage = useRef<HTMLDivElement>(null);
  const drag = useRef<{ x: number; y: number; moved: boolean }>(undefined);
  const isWhole = view.zoom === 100 && view.x === 0 && view.y === 0;
  const zoomTo = (zoom: number) => setView(zoomed(view, zoom, smallestZoom));

  const turnWheel = useRef<(event: WheelEvent) => void>(undefined);
  useEffect(() => {
    turnWheel.current = (event) => {
      event.preventDefault();
      if (event.deltaY) {
        zoomTo(wheelZoom(view.zoom, event.deltaY, event.ctrlKey || event.metaKey));
      }
    };
  });
  useEffect(() => {
    const { current } = stage;
    const onWheel = (event: WheelEvent) => turnWheel.current?.(event);
    // React's own listeners are passive, and could not keep the page still.
    current?.addEventListener("wheel", onWheel, { passive: false });
    return () => current?.removeEventListener("wheel", onWheel);
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    const { key, altKey, ctrlKey, metaKey } = event;
    if (altKey || ctrlKey || metaKey) return;
    const [x, y] = arrows[key] ?? [0, 0];
    if (x || y) setView({ ...view, x: view.x + x, y: view.y + y });
    else if (key === "+" || key === "=") zoomTo(nextLarger(view.zoom));
    else if (key === "-") zoomTo(nextSmaller(view.zoom, smallestZoom));
    else if (key === "0" || key === "Home") setView(wholeView);
    else return;
    event.preventDefault();
  };
  const end = (event: PointerEvent) => {
    drag.current = undefined;
    event.currentTarget.classList.remove("is-dragging");
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- moved and enlarged by keys
    <div
      ref={stage}
      className={isWhole ? className : `${className} is-transformed`}
      data-zoom={Math.round(view.zoom)}
      data-pan={`${Math.round(view.x)},${Math.round(view.y)}`}
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a fieldset is for what one fills in
      role="group"
      aria-label={label}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- moved and enlarged by keys
      tabIndex={0}
      onKeyDown={onKeyDown}
      onPointerDown={(event) => {
        if (event.button !== 0 || isControl(event)) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        drag.current = { x: event.clientX - view.x, y: event.clientY - view.y, moved: false };
      }}
      onPointerMove={(event) => {
        const { current } = drag;
        if (!current) return;
        const [x, y] = [event.clientX - current.x, event.clientY - current.y];
        current.moved ||= Math.hypot(x - view.x, y - view.y) > dragThreshold;
        if (!current.moved) return;
        event.currentTarget.classList.add("is-dragging");
        setView({ ...view, x: Math.round(x), y: Math.round(y) });
      }}
      onPointerUp={end}
      onPointerCancel={end}
      onDoubleClick={(event) => {
        if (!isControl(event))
          setView(isWhole ? { ...wholeView, zoom: doubleClickZoom } : wholeView);
      }}
    >
      <div
        className="canvas-image-zoom-wrap"
        style={
          isWhole
            ? undefined
            : { transform: `translate(${view.x}px, ${view.y}px) scale(${view.zoom / 100})` }
        }
      >
        {children}
      </div>
    </div>
  );
}
