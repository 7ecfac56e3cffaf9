import { useState } from "react";
import type { DragEvent } from "react";
import { sideOf } from "./row-order.ts";
import type { SidebarRow } from "./sidebar-rows.ts";

interface Drag {
  source: string;
  /** Where it would land now. */
  over?: { key: string; side: "before" | "after" };
}

export const rowElement = (target: EventTarget): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>("[data-row]") : null;

/** Lets the user put rows into another order with the pointer. */
export function useRowDrag(rowOf: (key: string | undefined) => SidebarRow | undefined) {
  const [drag, setDrag] = useState<Drag>();

  /** The row under the pointer, when what is dragged can land there. */
  const landing = (event: DragEvent) => {
    const element = rowElement(event.target);
    const target = rowOf(element?.dataset.row);
    const moved = drag && target?.order?.moves(drag.source);
    if (!element || !target?.order || !moved || moved === target.key) return undefined;
    const { top, height } = element.getBoundingClientRect();
    const isInUpperHalf = event.clientY < top + height / 2;
    return { target, side: sideOf(target.order, moved, target.key, isInUpperHalf) };
  };

  const handlers = {
    onDragStart: (event: DragEvent) => {
      const row = rowOf(rowElement(event.target)?.dataset.row);
      if (!row?.order) return;
      event.dataTransfer.effectAllowed = "move";
      event.dataTransfer.setData("text/plain", row.key);
      setDrag({ source: row.key });
    },
    onDragOver: (event: DragEvent) => {
      if (!drag) return;
      const place = landing(event);
      if (place) {
        event.preventDefault();
        event.dataTransfer.dropEffect = "move";
      }
      const over = place && { key: place.target.key, side: place.side };
      const isSame = over?.key === drag.over?.key && over?.side === drag.over?.side;
      if (!isSame) setDrag({ source: drag.source, ...(over && { over }) });
    },
    onDrop: (event: DragEvent) => {
      const place = landing(event);
      if (!drag || !place) return;
      event.preventDefault();
      const moved = place.target.order?.moves(drag.source);
      if (moved) place.target.order?.place(moved, place.target.key, place.side);
      setDrag(undefined);
    },
    onDragEnd: () => setDrag(undefined),
  };

  /** What the row shows of it. */
  const markOf = (key: string): string => {
    if (drag?.source === key) return " dragging";
    return drag?.over?.key === key ? ` drop-${drag.over.side}` : "";
  };
  return { handlers, markOf, source: drag?.source };
}
