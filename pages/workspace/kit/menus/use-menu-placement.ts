import { useLayoutEffect, useRef } from "react";
import type { RefObject } from "react";
import { isRightToLeft } from "../direction.ts";
import { isSwitcher } from "./menu-look.ts";
import { placeAtAnchor, placeAtPoint, placeFlyout } from "./menu-placement.ts";
import type { Edges, FlyoutSide, Place } from "./menu-placement.ts";
import type { OpenMenu } from "./menu-state.ts";

type Box = RefObject<HTMLElement | null>;

const hiddenHeight = (element: Element | null) =>
  element ? element.scrollHeight - element.clientHeight : 0;

/** As large as the element would be if nothing in it had to scroll. */
const naturalSize = (element: HTMLElement) => ({
  width: element.offsetWidth,
  height:
    element.offsetHeight +
    hiddenHeight(element) +
    hiddenHeight(element.querySelector(".menu-scroll")),
});

/** Without the page's own scroll bars: places are counted from inside them. */
function windowSize() {
  const { clientWidth: width, clientHeight: height } = document.documentElement;
  return { width, height };
}

/** Distances from where lines begin: in right-to-left text, from the right. */
function fromStart(element: Element, { left, right, top, bottom }: Edges): Edges {
  if (!isRightToLeft(element)) return { left, right, top, bottom };
  const { width } = windowSize();
  return { left: width - right, right: width - left, top, bottom };
}

function moveTo(element: HTMLElement, { left, top, maxHeight }: Place) {
  element.style.insetInlineStart = `${left}px`;
  element.style.top = `${top}px`;
  element.style.maxHeight = `${maxHeight}px`;
}

const isUsable = (anchor: Element) =>
  anchor.isConnected && !anchor.matches(":disabled, [aria-disabled='true']");

/**
 * Places the menu after every drawing. It measures its anchor once and keeps its edge, so that
 * nothing that changes in the menu or around it moves it sideways.
 */
export function useMenuPlacement(box: Box, menu: OpenMenu, close: () => void): void {
  const anchorRect = useRef<DOMRect>(undefined);
  const left = useRef<number>(undefined);

  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    const { anchor, point, above, end } = menu;
    if (!isUsable(anchor)) {
      close();
      return;
    }
    anchorRect.current ??= anchor.getBoundingClientRect();
    if (anchor.classList.contains("select")) {
      element.style.setProperty("--trigger-width", `${Math.ceil(anchorRect.current.width)}px`);
    }
    const toPlace = {
      window: windowSize(),
      menu: naturalSize(element),
      heightCap: isSwitcher(anchor) ? 416 : undefined,
      left: left.current,
    };
    const pointer = point && { left: point.x, right: point.x, top: point.y, bottom: point.y };
    const edges = fromStart(element, pointer ?? anchorRect.current);
    const outdent = anchor.classList.contains("context-chip") ? 8 : 0;
    const place = pointer
      ? placeAtPoint({ x: edges.left, y: edges.top }, toPlace)
      : placeAtAnchor(edges, { above, end, outdent }, toPlace);
    left.current = place.left;
    moveTo(element, place);
  });
}

/** Places a submenu beside its menu after every drawing. */
export function useFlyoutPlacement(
  box: Box,
  menuBox: Box,
  trigger: HTMLElement,
  { placed, close }: { placed: (rect: DOMRect, side: FlyoutSide) => void; close: () => void },
): void {
  useLayoutEffect(() => {
    const [element, menuElement] = [box.current, menuBox.current];
    if (!element || !menuElement) return;
    if (!trigger.isConnected) {
      close();
      return;
    }
    const { side, ...place } = placeFlyout(
      fromStart(element, menuElement.getBoundingClientRect()),
      fromStart(element, trigger.getBoundingClientRect()),
      { window: windowSize(), menu: naturalSize(element) },
    );
    moveTo(element, place);
    const mirrored = side === "right" ? "left" : "right";
    placed(element.getBoundingClientRect(), isRightToLeft(element) ? mirrored : side);
  });
}
