import { useEffect, useRef, useState } from "react";
import type { PointerEvent as RowEvent } from "react";

/** Where a row stands, in pixels. */
export interface RowBox {
  top: number;
  height: number;
}

const bottomOf = ({ top, height }: RowBox) => top + height;
const middleOf = ({ top, height }: RowBox) => top + height / 2;

/** How far a row can be dragged: a little over both ends of the list. */
export function dragLimits(boxes: readonly RowBox[], from: number): [number, number] {
  const [first, own, last] = [boxes[0], boxes[from], boxes.at(-1)];
  if (!first || !own || !last) return [0, 0];
  return [first.top - own.top - 5, bottomOf(last) - bottomOf(own) + 5];
}

/** The place that a dragged row would take: it passes another once it covers its middle. */
export function placeOver(boxes: readonly RowBox[], from: number, offset: number): number {
  const own = boxes[from];
  if (!own) return from;
  const top = own.top + offset;
  const bottom = bottomOf(own) + offset;
  const before = boxes.findIndex((box, index) => index < from && top < middleOf(box));
  const after = boxes.findLastIndex((box, index) => index > from && bottom > middleOf(box));
  return before >= 0 ? before : Math.max(after, from);
}

/** A row on its way, and what the others do meanwhile. */
export interface DragPreview {
  from: number;
  over: number;
  /** How far the others give way. */
  step: number;
}

/** Pixels before a press becomes a drag. */
const slack = 3.5;
const controls = "button, a, input, textarea";

const mayMove = () => !matchMedia("(prefers-reduced-motion: reduce)").matches;

interface Drag {
  row: HTMLElement;
  boxes: readonly RowBox[];
  from: number;
  startY: number;
  pointerId: number;
}

/** Lets the user drag rows into another order. The dragged one follows the pointer without being drawn anew. */
export function useQueueDrag(reorder: (from: number, to: number) => void) {
  const [preview, setPreview] = useState<DragPreview>();
  const stop = useRef<(() => void) | undefined>(undefined);
  const newest = useRef(reorder);
  useEffect(() => {
    newest.current = reorder;
  });
  useEffect(() => () => stop.current?.(), []);

  const follow = ({ row, boxes, from, startY, pointerId }: Drag) => {
    const listening = new AbortController();
    const [lowest, highest] = dragLimits(boxes, from);
    const gap = boxes[1] && boxes[0] ? Math.max(0, boxes[1].top - bottomOf(boxes[0])) : 0;
    const step = (boxes[from]?.height ?? 0) + gap;
    let isActive = false;
    let offset = 0;
    let over = from;

    const end = () => {
      listening.abort();
      row.style.translate = "";
      setPreview(undefined);
    };
    const land = (place: number) => {
      end();
      if (!isActive) return;
      // From where it was let go it glides into its place.
      const left = offset - (place - from) * step;
      const frames = [{ translate: `0 ${left}px` }, { translate: "0 0" }];
      if (mayMove()) row.animate(frames, { duration: 125, easing: "ease-out" });
      if (place !== from) newest.current(from, place);
    };
    const move = (event: PointerEvent) => {
      if (event.pointerId !== pointerId) return;
      const moved = event.clientY - startY;
      if (!isActive && Math.abs(moved) < slack) return;
      if (!isActive) row.setPointerCapture(pointerId);
      event.preventDefault();
      offset = Math.min(highest, Math.max(lowest, moved));
      row.style.translate = `0 ${offset}px`;
      const place = placeOver(boxes, from, offset);
      if (!isActive || place !== over) setPreview({ from, over: place, step });
      isActive = true;
      over = place;
    };
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || !isActive) return;
      event.preventDefault();
      event.stopPropagation();
      land(from);
    };
    const options = { signal: listening.signal, capture: true };
    window.addEventListener("pointermove", move, options);
    window.addEventListener("pointerup", () => land(over), options);
    window.addEventListener("pointercancel", () => land(from), options);
    // Of the window alone; what loses the focus in it says so on the way down.
    window.addEventListener("blur", () => land(over), { signal: listening.signal });
    window.addEventListener("keydown", onKey, options);
    stop.current = end;
  };

  const start = (event: RowEvent<HTMLElement>, from: number): void => {
    const { currentTarget: row, target, button, pointerType, pointerId, clientY: startY } = event;
    if (button !== 0 || !(target instanceof Element) || target.closest(controls)) return;
    // Elsewhere a finger scrolls.
    if (pointerType === "touch" && !target.closest(".queue-index")) return;
    const rows = [...(row.parentElement?.children ?? [])];
    const boxes = rows.map((element) => element.getBoundingClientRect());
    follow({ row, boxes, from, startY, pointerId });
  };
  return { preview, start };
}

/** Where a row shows while another is on its way. */
export function placeWhile(preview: DragPreview | undefined, index: number): number {
  if (!preview) return index;
  const { from, over } = preview;
  if (index === from) return over;
  if (index > from && index <= over) return index - 1;
  return index < from && index >= over ? index + 1 : index;
}
