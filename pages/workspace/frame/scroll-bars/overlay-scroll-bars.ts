import { isRightToLeft } from "../../kit/direction.ts";
import { areaSelector, barWidth, insetsOf } from "./bar-layout.ts";
import { barLife, ScrollBar } from "./scroll-bar.ts";
import "./scroll-bars.css";

/** Milliseconds: what scrolls this long after the user's doing is still their doing. */
const inputLife = 450;
/** How long the pointer rests on the edge of an area until its bar shows. */
const restTime = 140;

const scrollKeys = new Set([
  "ArrowUp",
  "ArrowDown",
  "ArrowLeft",
  "ArrowRight",
  "PageUp",
  "PageDown",
  "Home",
  "End",
  " ",
]);

const controls =
  "button, a, input, textarea, select, [role=button], [role=tab], [role=menuitem], [role=separator]";

/** The edges move, and whatever scrolls then isn't scrolled by the user. */
const isLayoutMoving = () =>
  document.body.classList.contains("resizing") ||
  document.getElementById("app")?.dataset.windowTransition === "true";

/**
 * Gives the page's long areas thin bars that lie above them, and show only while the user scrolls or
 * rests the pointer on their edge. The returned function takes them away again.
 */
export function installOverlayScrollBars(): () => void {
  const root = document.documentElement;
  const end = new AbortController();
  const bars = new Map<HTMLElement, ScrollBar>();
  const scrolling = new Map<HTMLElement, ReturnType<typeof setTimeout>>();
  let inputAt = -Infinity;
  let isPressed = false;
  let resting: { area: HTMLElement; timer: ReturnType<typeof setTimeout> } | undefined;
  let frame = 0;

  const withoutOwnBars = new CSSStyleSheet();
  withoutOwnBars.replaceSync(`${areaSelector} { scrollbar-width: none }`);
  const layer = document.createElement("div");
  layer.id = "zundra-overlay-scrollbars";
  layer.className = "zundra-osb-layer";
  layer.ariaHidden = "true";
  // Fingers need no bars.
  const hasPointer = matchMedia("(hover: hover) and (pointer: fine)").matches;
  if (hasPointer) {
    root.dataset.overlayScrollbar = "ready";
    document.adoptedStyleSheets.push(withoutOwnBars);
    document.body.append(layer);
  }

  const show = (area: HTMLElement) => {
    const bar = bars.get(area) ?? new ScrollBar(area, layer);
    bars.set(area, bar);
    bar.show();
  };
  const followAll = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => {
      for (const [area, bar] of bars) {
        if (area.isConnected) bar.follow();
        else {
          bar.remove();
          bars.delete(area);
        }
      }
    });
  };
  const noteInput = () => {
    inputAt = performance.now();
  };
  const stopResting = () => {
    clearTimeout(resting?.timer);
    resting = undefined;
  };
  const markScrolling = (area: HTMLElement) => {
    clearTimeout(scrolling.get(area));
    area.dataset.scrolling = "true";
    const unmark = () => {
      delete area.dataset.scrolling;
      scrolling.delete(area);
    };
    scrolling.set(area, setTimeout(unmark, barLife));
  };

  const onScroll = ({ target }: Event) => {
    if (!(target instanceof HTMLElement)) return;
    const isByCode = target.dataset.programmaticScroll === "true";
    delete target.dataset.programmaticScroll;
    const isDragged = bars.get(target)?.isDragged;
    const isByUser = isPressed || isDragged || performance.now() - inputAt <= inputLife;
    if (isByCode || !isByUser || isLayoutMoving()) {
      bars.get(target)?.follow();
      return;
    }
    markScrolling(target);
    if (hasPointer && target.matches(areaSelector)) show(target);
  };

  const onPointerMove = ({ target, clientX, clientY }: PointerEvent) => {
    const area = target instanceof Element && target.closest<HTMLElement>(areaSelector);
    if (!area || isLayoutMoving() || bars.get(area)?.isShown) return stopResting();
    const { left, right, top, bottom } = area.getBoundingClientRect();
    const insets = insetsOf(area);
    const fromEdge = isRightToLeft(area) ? clientX - left : right - clientX;
    const isAtEdge = fromEdge >= insets.edge && fromEdge <= insets.edge + barWidth;
    const isBeside = clientY >= top + insets.top && clientY <= bottom - insets.bottom;
    if (!isAtEdge || !isBeside) return stopResting();
    if (resting?.area === area) return undefined;
    stopResting();
    resting = { area, timer: setTimeout(() => show(area), restTime) };
    return undefined;
  };

  const { signal } = end;
  const early = { capture: true, passive: true, signal };
  document.addEventListener("wheel", noteInput, early);
  document.addEventListener("touchmove", noteInput, early);
  document.addEventListener("scroll", onScroll, early);
  document.addEventListener("transitionend", followAll, early);
  document.addEventListener(
    "keydown",
    ({ key, metaKey, ctrlKey }) => {
      if (scrollKeys.has(key) && !metaKey && !ctrlKey) noteInput();
    },
    early,
  );
  // A text that is selected scrolls with the pointer.
  document.addEventListener(
    "pointerdown",
    ({ target }) => {
      isPressed = target instanceof Element && !target.closest(controls);
    },
    early,
  );
  const release = () => {
    isPressed = false;
  };
  window.addEventListener("pointerup", release, early);
  window.addEventListener("pointercancel", release, early);
  window.addEventListener("blur", release, { signal });
  window.addEventListener("resize", followAll, { passive: true, signal });
  if (hasPointer) {
    document.addEventListener("pointermove", onPointerMove, { passive: true, signal });
    root.addEventListener("pointerleave", stopResting, { signal });
  }

  return () => {
    end.abort();
    stopResting();
    cancelAnimationFrame(frame);
    for (const bar of bars.values()) bar.remove();
    for (const [area, timer] of scrolling) {
      clearTimeout(timer);
      delete area.dataset.scrolling;
    }
    layer.remove();
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter(
      (sheet) => sheet !== withoutOwnBars,
    );
    delete root.dataset.overlayScrollbar;
  };
}
