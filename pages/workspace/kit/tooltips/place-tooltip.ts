import { between } from "../menus/menu-placement.ts";
import type { Edges } from "../menus/menu-placement.ts";

export type TooltipSide = "top" | "bottom" | "left" | "right";

export interface Boundary {
  left: number;
  width: number;
  height: number;
}

/** Between the tooltip and its target, and between it and the edges. */
export const tooltipMargin = 8;

function sideThatFits(
  target: Edges,
  width: number,
  height: number,
  boundary: Boundary,
  wanted: TooltipSide,
): TooltipSide {
  const m = tooltipMargin;
  const end = boundary.left + boundary.width;
  let side = wanted;
  if (side === "right" && target.right + m + width > end - m) side = "left";
  if (side === "left" && target.left - m - width < boundary.left + m) side = "top";
  if (side === "top" && target.top - m - height < m) side = "bottom";
  const roomBelow = boundary.height - target.bottom;
  const isCut = target.bottom + m + height > boundary.height - m;
  return side === "bottom" && isCut && target.top > roomBelow ? "top" : side;
}

/** On the wanted side where it fits, else on the next one that does; never across an edge. */
export function placeTooltip(
  target: Edges,
  width: number,
  height: number,
  boundary: Boundary,
  wanted: TooltipSide,
): { left: number; top: number; side: TooltipSide } {
  const m = tooltipMargin;
  const side = sideThatFits(target, width, height, boundary, wanted);
  const centre = {
    x: (target.left + target.right - width) / 2,
    y: (target.top + target.bottom - height) / 2,
  };
  const { x, y } = {
    right: { x: target.right + m, y: centre.y },
    left: { x: target.left - m - width, y: centre.y },
    top: { x: centre.x, y: target.top - m - height },
    bottom: { x: centre.x, y: target.bottom + m },
  }[side];
  const lastLeft = boundary.left + boundary.width - width - m;
  return {
    left: Math.round(between(boundary.left + m, x, lastLeft)),
    top: Math.round(between(m, y, boundary.height - height - m)),
    side,
  };
}
