/** What the page's elements say of their tooltips. */
import type { Boundary, TooltipSide } from "./place-tooltip.ts";

/** Moving on among these, one expects the next tooltip at once. */
const groups = [
  "popover",
  "toolbar",
  "composer-tools",
  "turn-actions",
  "message-user-actions",
  "code-block-actions",
  "terminal-cmd-actions",
  "terminal-output-actions",
  "canvas-header-title-group",
  "canvas-header-controls",
  "artifact-project-bar",
  "canvas-browser-bar",
  "sidebar-top-actions",
  "canvas-view-bar",
  "image-lightbox-bar",
  "artifact-image-actions",
  "official-embed-source",
  "local-media-controls",
  "task-actions",
  "queue-item-actions",
  "queue-bar",
]
  .map((name) => `.${name}`)
  .join(", ");

const besideLists = ".popover, .composer-suggest";
/** What lies at the lower edge of the window, or right above what one is reading. */
const aboveBars =
  ".composer, .sidebar-footer, .context-bar, .turn-actions, .artifact-project-bar, .canvas-browser-bar";

const unavailable = '[hidden], [inert], [aria-haspopup][aria-expanded="true"]';

export const targetAt = (element: unknown): HTMLElement | null =>
  element instanceof Element ? element.closest<HTMLElement>("[data-tooltip]") : null;

export const groupOf = (target: Element): Element | null => target.closest(groups);

function isCutOff(target: HTMLElement, overflow: string): boolean {
  const checked = overflow === "self" ? [target] : [...target.querySelectorAll(overflow)];
  return checked.some((element) => element.scrollWidth > element.clientWidth + 1);
}

/** The text to show; empty when there is nothing to tell. */
export function tooltipText(target: HTMLElement): string {
  const { tooltip = "", tooltipOverflow, tooltipSource } = target.dataset;
  if (tooltipOverflow && !isCutOff(target, tooltipOverflow)) return "";
  if (!tooltipSource) return tooltip;
  const title = target.querySelector<HTMLElement>("[data-source-title]")?.dataset.sourceTitle;
  return `${title ?? ""}\n${tooltipSource}`.trim();
}

export const isEligible = (target: HTMLElement): boolean =>
  target.isConnected && !target.closest(unavailable) && tooltipText(target).trim() !== "";

export function tooltipKind(target: HTMLElement, text: string): string {
  if (target.dataset.tooltipKind) return target.dataset.tooltipKind;
  if (/^https?:\/\/\S+$/i.test(text.trim())) return "url";
  return /^(?:\/|~\/|file:\/\/|[a-z]:[\\/])/i.test(text) ? "path" : "label";
}

const sides: readonly string[] = ["top", "bottom", "left", "right"] satisfies TooltipSide[];

export function wantedSide(target: HTMLElement): TooltipSide {
  const { tooltipSide = "" } = target.dataset;
  if (sides.includes(tooltipSide)) return tooltipSide as TooltipSide;
  if (target.closest(besideLists)) return "right";
  return target.closest(aboveBars) ? "top" : "bottom";
}

/** The area that the tooltip must not leave. */
export function boundaryOf(target: HTMLElement): Boundary {
  const { innerWidth: width, innerHeight: height } = window;
  const area = target.closest("[data-tooltip-boundary]")?.getBoundingClientRect();
  if (!area) return { left: 0, width, height };
  const left = Math.max(0, area.left);
  return { left, width: Math.min(area.right, width) - left, height };
}
