import { useEffect, useRef, useState } from "react";
import type { MouseEvent, PointerEvent } from "react";
import { nextLarger, nextSmaller, wheelZoom, zoomed } from "./lightbox-zoom.ts";
import type { View } from "./lightbox-zoom.ts";

export interface Size {
  width: number;
  height: number;
}

/** A press that moves less is a click. */
const stillness = 2;
const keyStep = { usual: 48, wide: 120 };

const arrows: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [1, 0],
  ArrowRight: [-1, 0],
  ArrowUp: [0, 1],
  ArrowDown: [0, -1],
};

interface Drag {
  x: number;
  y: number;
  from: View;
  moved: boolean;
  /** It began beside the picture. */
  isBeside: boolean;
}

interface LightboxOptions {
  /** The size of the picture at 100 %; nothing until it is known. */
  size: Size | undefined;
  isDiagram: boolean;
  onClose: () => void;
}

/** Fits, enlarges and moves what a lightbox shows. */
export function useLightboxView({ size, isDiagram, onClose }: LightboxOptions) {
  const stage = useRef<HTMLDivElement>(null);
  const [room, setRoom] = useState<Size>();
  /** Nothing while the picture fits itself to the stage. */
  const [view, setView] = useState<View>();
  const drag = useRef<Drag>(undefined);

  useEffect(() => {
    const { current } = stage;
    if (!current) return undefined;
    const observer = new ResizeObserver(([entry]) => entry && setRoom(entry.contentRect));
    observer.observe(current);
    return () => observer.disconnect();
  }, []);

  // A small diagram is drawn larger; pixels would only get coarse.
  const largestFit = isDiagram ? 135 : 100;
  const fit =
    size && room
      ? Math.min(largestFit, (100 * room.width) / size.width, (100 * room.height) / size.height)
      : 100;
  const floor = isDiagram ? 25 : Math.min(1, fit);
  const shown = view ?? { zoom: fit, x: 0, y: 0 };

  const zoomTo = (zoom: number) => setView(zoomed(shown, zoom, floor));
  const larger = () => zoomTo(nextLarger(shown.zoom));
  const smaller = () => zoomTo(nextSmaller(shown.zoom, floor));
  const fitAgain = () => setView(undefined);
  const actualSize = () => setView({ zoom: 100, x: 0, y: 0 });
  const move = (x: number, y: number) => setView({ ...shown, x: shown.x + x, y: shown.y + y });

  const turnWheel = useRef<(event: WheelEvent) => void>(undefined);
  useEffect(() => {
    turnWheel.current = (event) => {
      event.preventDefault();
      zoomTo(wheelZoom(shown.zoom, event.deltaY, event.ctrlKey || event.metaKey));
    };
  });
  useEffect(() => {
    const { current } = stage;
    const listener = (event: WheelEvent) => turnWheel.current?.(event);
    // React's own listeners are passive, and could not keep the page still.
    current?.addEventListener("wheel", listener, { passive: false });
    return () => current?.removeEventListener("wheel", listener);
  }, []);

  const pressKey = (event: KeyboardEvent) => {
    const { key, shiftKey, altKey, ctrlKey, metaKey } = event;
    const [x, y] = arrows[key] ?? [0, 0];
    const step = shiftKey ? keyStep.wide : keyStep.usual;
    const isPlain = !altKey && !ctrlKey && !metaKey;
    if (x || y) move(x * step, y * step);
    else if (/^[=+＝＋]$/.test(key)) larger();
    else if (/^[-_－]$/.test(key) && !altKey) smaller();
    else if (key === "0" && isPlain) (isDiagram ? fitAgain : actualSize)();
    else if (/^(?:f|Home)$/i.test(key) && isPlain) fitAgain();
    else return;
    event.preventDefault();
  };

  const hearKey = useRef(pressKey);
  useEffect(() => {
    hearKey.current = pressKey;
  });
  useEffect(() => {
    // Whichever of its buttons has the focus.
    const dialog = stage.current?.closest<HTMLElement>("[role=dialog]");
    const listener = (event: KeyboardEvent) => hearKey.current(event);
    dialog?.addEventListener("keydown", listener);
    return () => dialog?.removeEventListener("keydown", listener);
  }, []);

  const pointer = {
    onPointerDown: (event: PointerEvent) => {
      if (event.button !== 0) return;
      event.currentTarget.setPointerCapture(event.pointerId);
      const { clientX: x, clientY: y, target, currentTarget } = event;
      drag.current = { x, y, from: shown, moved: false, isBeside: target === currentTarget };
    },
    onPointerMove: ({ clientX, clientY, buttons }: PointerEvent) => {
      const { current } = drag;
      if (!current || buttons === 0) return;
      const [x, y] = [clientX - current.x, clientY - current.y];
      current.moved ||= Math.hypot(x, y) > stillness;
      if (current.moved) {
        setView({ ...current.from, x: current.from.x + x, y: current.from.y + y });
      }
    },
    onClick: ({ detail }: MouseEvent) => {
      // The second press of two was meant for what the lightbox covers.
      if (detail === 1 && drag.current?.isBeside && !drag.current.moved) onClose();
    },
    onDoubleClick: () => {
      if (isDiagram ? view : shown.zoom === 100) fitAgain();
      else if (isDiagram) setView({ zoom: 200, x: 0, y: 0 });
      else actualSize();
    },
  };

  return {
    stage,
    view: shown,
    isFitted: view === undefined,
    canShrink: shown.zoom > floor,
    larger,
    smaller,
    fitAgain,
    actualSize,
    pointer,
  };
}
