import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import type { PointerEvent } from "react";
import { createPointerTrail } from "./hover-intent.ts";
import { focusQuietly } from "./menu-focus.ts";
import type { MenuItem } from "./menu-items.ts";
import type { FlyoutSide } from "./menu-placement.ts";

/** A submenu that is open beside its menu. */
export interface OpenFlyout {
  item: MenuItem;
  trigger: HTMLElement;
  byKeyboard: boolean;
}

/** Narrow windows and fingers get a submenu in the place of the menu. */
export const flyoutsFit = (): boolean =>
  window.innerWidth >= 560 && !window.matchMedia("(hover: none)").matches;

/** How long the open submenu stays while the pointer crosses other items on its way to it. */
const crossing = 210;
const leaving = 150;

/** The keyboard goes on from where the pointer is. */
function followPointer(item: MenuItem, element: HTMLElement) {
  if (!item.disabled) focusQuietly(element);
}

/** Opens and closes the submenu beside the menu as the pointer moves. */
export function useFlyout() {
  const [opened, setOpened] = useState<OpenFlyout>();
  const [trail] = useState(createPointerTrail);
  const place = useRef<{ rect: DOMRect; side: FlyoutSide }>(undefined);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  const stay = useCallback(() => clearTimeout(timer.current), []);
  const later = useCallback((change: () => void, delay: number) => {
    clearTimeout(timer.current);
    timer.current = setTimeout(change, delay);
  }, []);
  const close = useCallback(() => {
    clearTimeout(timer.current);
    setOpened(undefined);
  }, []);
  useEffect(() => stay, [stay]);

  const pointer = useMemo(
    () => ({
      onPointerMove: ({ clientX, clientY }: PointerEvent) => trail.add({ x: clientX, y: clientY }),
      onPointerEnter: stay,
      onPointerLeave({ relatedTarget }: PointerEvent) {
        const isInside = relatedTarget instanceof Element && relatedTarget.closest(".popover");
        if (!isInside) later(close, leaving);
      },
    }),
    [trail, stay, later, close],
  );

  const open = (item: MenuItem, trigger: HTMLElement, byKeyboard = false) => {
    stay();
    setOpened({ item, trigger, byKeyboard });
  };

  const enterItem = (item: MenuItem, element: HTMLElement) => {
    followPointer(item, element);
    stay();
    if (!flyoutsFit() || opened?.trigger === element) return;
    const change = () => (item.submenu && !item.disabled ? open(item, element) : close());
    const isCrossing = place.current && trail.headsFor(place.current.rect, place.current.side);
    if (opened && isCrossing) later(change, crossing);
    else change();
  };

  return {
    opened,
    open,
    close,
    enterItem,
    enterSubitem: followPointer,
    /** For the menu and its submenu alike. */
    pointer,
    placed(rect: DOMRect, side: FlyoutSide) {
      place.current = { rect, side };
    },
  };
}
