import type { Rectangle } from "@zundra/shell/desktop-shell";
import { clamp, limitedWidth, standardBounds } from "./window-bounds.ts";

// A window without canvas has two panes, sidebar and conversation; the canvas is the third. Opening
// it widens the window, and closing it gives the width back, unless the user has arranged the window
// otherwise meanwhile.

const sidebarSpan = 280;
/** A conversation that is wider than this gives its width to the canvas. */
const comfortableMiddle = 984;
const panelWidths = { compact: 396, reader: 600, stage: 860 };

export type CanvasTier = keyof typeof panelWidths;

/** What a page shows in its canvas, and how wide its panes are. */
export interface CanvasTarget {
  tier: CanvasTier;
  panelWidth?: number;
  sidebarWidth?: number;
}

/** A window as it was before the canvas widened it, and the place that it then got. */
export interface PreCanvasBounds extends Rectangle {
  expandedX: number;
  expandedWidth: number;
}

/** What a page gives: the tier alone, or the whole target. */
export type GivenCanvasTarget = string | CanvasTarget | null | undefined;

export function sanitizeCanvasLayoutTarget(target: GivenCanvasTarget): CanvasTarget {
  if (typeof target === "object" && target !== null) return target;
  return { tier: target === "compact" || target === "stage" ? target : "reader" };
}

/** The widths of canvas and sidebar. One that can't be meant counts as not given. */
export function normalizeCanvasTarget({ tier, panelWidth = 0, sidebarWidth = -1 }: CanvasTarget) {
  return {
    panelWidth: panelWidth >= 200 ? clamp(Math.round(panelWidth), 280, 4096) : panelWidths[tier],
    sidebarWidth: sidebarWidth >= 0 ? clamp(Math.round(sidebarWidth), 0, 384) : sidebarSpan,
  };
}

/** How wide a window of two panes becomes with the canvas. */
export function targetThreePaneWindowWidth(
  twoPaneWidth: number,
  target: CanvasTarget,
  areaWidth: number,
): number {
  const { panelWidth, sidebarWidth } = normalizeCanvasTarget(target);
  const middle = clamp(twoPaneWidth - sidebarWidth, 0, comfortableMiddle);
  return limitedWidth(Math.max(twoPaneWidth, sidebarWidth + middle + panelWidth), areaWidth);
}

/** Whether the user has put the window into the left or right half of the screen. */
export function isHalfScreenTiled({ x, width, height }: Rectangle, area: Rectangle): boolean {
  if (area.width < 1100 || area.height < 600) return false;
  const isAtSide = Math.abs(x - area.x) <= 8 || Math.abs(x + width - (area.x + area.width)) <= 8;
  const isHalf = Math.abs(width - area.width / 2) <= 32;
  return height >= area.height - 24 && isAtSide && isHalf;
}

export interface CanvasWindow {
  /** As the window stands now. */
  bounds: Rectangle;
  /** Of the display that it is on. */
  area: Rectangle;
  /** What the window was before the canvas widened it, if it did. */
  saved: PreCanvasBounds | undefined;
}

export interface CanvasLayout {
  /** Where the window goes; nothing when it stays. */
  nextBounds?: Rectangle;
  /** What is to be known of the time before the canvas from now on. */
  nextSaved?: PreCanvasBounds;
  /** The width that the user gave the widened window. */
  rememberedExpandedWidth?: number;
}

/** `preferredWidth` is what the user last made of a window that the canvas had widened. */
export function resolveCanvasWindowLayout(
  window: CanvasWindow,
  open: boolean,
  target: CanvasTarget,
  preferredWidth?: number,
): CanvasLayout {
  return open ? openedLayout(window, target, preferredWidth) : closedLayout(window);
}

/** Makes room for the canvas, also when a window that shows one turns to another. */
function openedLayout(
  { bounds, area, saved }: CanvasWindow,
  target: CanvasTarget,
  preferredWidth = 0,
): CanvasLayout {
  if (!saved && isHalfScreenTiled(bounds, area)) return {};
  if (saved && bounds.width <= saved.width + 16) return {};

  const twoPaneWidth = saved?.width ?? bounds.width;
  const isPreferred = !saved && preferredWidth > twoPaneWidth + 16;
  const width = isPreferred
    ? limitedWidth(preferredWidth, area.width)
    : targetThreePaneWindowWidth(twoPaneWidth, target, area.width);
  if (bounds.width >= width - 8) return saved ? { nextSaved: saved } : {};

  const nextBounds = movedInside({ ...bounds, width }, area);
  return {
    nextBounds,
    nextSaved: { ...(saved ?? bounds), expandedX: nextBounds.x, expandedWidth: width },
  };
}

/** Gives the canvas's width back. A window that the user has arranged since stays as it is. */
function closedLayout({ bounds, area, saved }: CanvasWindow): CanvasLayout {
  if (!saved || bounds.width <= saved.width + 16) return {};
  const isZoomed = bounds.width >= area.width - 8 && saved.expandedWidth < area.width - 32;
  if (isZoomed) return {};

  const isResized = Math.abs(bounds.width - saved.expandedWidth) >= 24;
  const remembered = isResized ? { rememberedExpandedWidth: bounds.width } : {};
  const width = limitedWidth(saved.width, area.width);
  if (Math.abs(bounds.width - width) <= 8) return remembered;

  const isMoved = Math.abs(bounds.x - saved.expandedX) > 16;
  const x = isMoved ? bounds.x : saved.x;
  return { ...remembered, nextBounds: movedInside({ ...bounds, x, width }, area) };
}

function movedInside(bounds: Rectangle, area: Rectangle): Rectangle {
  const x = clamp(bounds.x, area.x, area.x + area.width - bounds.width);
  return { ...bounds, x: Math.round(x) };
}

/** The window as it comes out of the box, with or without a canvas. */
export function resolveResetWindowBounds(
  area: Rectangle,
  canvas?: CanvasTarget,
): { bounds: Rectangle; preCanvas?: PreCanvasBounds } {
  const twoPanes = standardBounds(area);
  if (!canvas) return { bounds: twoPanes };

  const width = targetThreePaneWindowWidth(twoPanes.width, canvas, area.width);
  const bounds = standardBounds(area, { width, height: 900 });
  if (width <= twoPanes.width + 8) return { bounds };
  const before = { ...bounds, x: twoPanes.x, width: twoPanes.width };
  return { bounds, preCanvas: { ...before, expandedX: bounds.x, expandedWidth: width } };
}
