/**
 * A frame in a window can't say by itself where the window is moved: its `app-region` has no effect. So we
 * look up what its styles say, and the page around it does the same there.
 */
import type { Box, TitleBar } from "./messages.ts";

/** As far down as any page has something to take, in pixels. */
const lowest = 60;
/** How long the page may change before we look again, in milliseconds. */
const patience = 100;

const regionOf = (style: CSSStyleDeclaration) => style.getPropertyValue("app-region");

function boxOf(element: Element, height?: string): Box {
  const { x, y, width, height: whole } = element.getBoundingClientRect();
  const own = Number.parseFloat(height ?? "");
  return {
    x: Math.round(x),
    y: Math.round(y),
    width: Math.round(width),
    height: Math.round(Number.isFinite(own) ? own : whole),
  };
}

function look(element: Element, found: TitleBar): void {
  const { top, bottom, height } = element.getBoundingClientRect();
  const style = getComputedStyle(element);
  // What stands fixed in an element gives it no height.
  if (height > 0 && (bottom <= 0 || top >= lowest)) return;
  const region = regionOf(style);
  if (region === "drag") found.drag.push(boxOf(element));
  if (region === "no-drag") {
    found.used.push(boxOf(element));
    return;
  }
  const before = getComputedStyle(element, "::before");
  if (before.content !== "none" && regionOf(before) === "drag") {
    found.drag.push(boxOf(element, before.height));
  }
  for (const child of element.children) look(child, found);
}

/** As the page calls it, or as it is: the ground that all else lies on. */
function colorOf(): string {
  const named = document.querySelector<HTMLMetaElement>("meta[name=theme-color]")?.content;
  if (named) return named;
  const grounds = [document.body, document.documentElement].map(
    (element) => getComputedStyle(element).backgroundColor.match(/[\d.]+/g) ?? [],
  );
  const ground = grounds.find(([, , , alpha]) => alpha !== "0") ?? [];
  const digits = ground.slice(0, 3).map((part) => Number(part).toString(16).padStart(2, "0"));
  return digits.length === 3 ? `#${digits.join("")}` : "";
}

/** Marks the page before any of its own scripts or styles look. */
export function markPage({ shown, edge }: { shown: boolean; edge: number }): void {
  const { documentElement } = document;
  if (documentElement) {
    documentElement.dataset.titlebar = shown ? "overlay" : "none";
    documentElement.style.setProperty("--frame", `${edge}px`);
    return;
  }
  const arrival = new MutationObserver(() => {
    arrival.disconnect();
    markPage({ shown, edge });
  });
  arrival.observe(document, { childList: true });
}

/** Tells it whenever it has changed. */
export function watchTitleBar(tell: (bar: TitleBar) => void): void {
  let told = "";
  let timer: ReturnType<typeof setTimeout> | undefined;
  const report = () => {
    timer = undefined;
    const bar: TitleBar = { drag: [], used: [], color: colorOf() };
    look(document.documentElement, bar);
    const text = JSON.stringify(bar);
    if (text !== told) tell(bar);
    told = text;
  };
  const soon = () => {
    timer ??= setTimeout(report, patience);
  };
  const watch = () => {
    const changes = { subtree: true, childList: true, attributes: true };
    new MutationObserver(soon).observe(document.documentElement, changes);
    for (const type of ["toggle", "transitionend", "load"]) {
      document.addEventListener(type, soon, { capture: true });
    }
    window.addEventListener("resize", soon);
    matchMedia("(prefers-color-scheme: dark)").addEventListener("change", soon);
    soon();
  };
  if (document.readyState === "loading") document.addEventListener("DOMContentLoaded", watch);
  else watch();
}
