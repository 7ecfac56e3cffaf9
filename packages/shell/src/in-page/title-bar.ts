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

/** Red, green and blue up to 255, and how much covers what lies below, up to 1. */
function partsOf(color: string): readonly number[] {
  const [red = 0, green = 0, blue = 0, alpha = 1] = color.match(/[\d.]+/g)?.map(Number) ?? [];
  return [red, green, blue, alpha];
}

const groundOf = (element: Element) => partsOf(getComputedStyle(element).backgroundColor);

/** Lies over the whole page, such as behind a dialog. */
const isShade = (element: Element) =>
  element.clientWidth >= innerWidth && element.clientHeight >= innerHeight;

/** Red, green or blue, by its place, below a shade. */
function shaded(part: number, shade: readonly number[], at: number): number {
  const [, , , depth = 0] = shade;
  return part * (1 - depth) + (shade[at] ?? 0) * depth;
}

/** The ground that all else lies on, below the shade of a dialog. */
function colorOf(): string {
  const { body, documentElement } = document;
  const named = document.querySelector<HTMLMetaElement>("meta[name=theme-color]")?.content;
  const ground =
    named?.match(/[\da-f]{2}/gi)?.map((part) => Number.parseInt(part, 16)) ??
    [body, documentElement].map(groundOf).find(([, , , alpha]) => alpha !== 0);
  if (!ground) return "";
  const shade = document
    .elementsFromPoint(1, innerHeight / 2)
    .filter((element) => element !== body && element !== documentElement && isShade(element))
    .map(groundOf)
    .find(([, , , alpha = 1]) => alpha > 0 && alpha < 1);
  // Nobody can look into the shell's own layer, so it says what lies behind its dialogs.
  const layer = document.querySelector<HTMLElement>("zundra-layer");
  const shades = [shade ?? [], partsOf(layer?.dataset.shade ?? "0 0 0 0")];
  const digits = ground
    .slice(0, 3)
    .map((part, at) => Math.round(shades.reduce((below, each) => shaded(below, each, at), part)))
    .map((part) => part.toString(16).padStart(2, "0"));
  return `#${digits.join("")}`;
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
