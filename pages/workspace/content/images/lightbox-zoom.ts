/** How far a picture is enlarged, in percent of its own size, and how far it was moved. */
export interface View {
  zoom: number;
  x: number;
  y: number;
}

const steps = [1, 5, 10, 15, 20, 25, 50, 75, 100, 125, 150, 200, 250, 300, 400, 500];
export const largestZoom = 500;

/** A zoom that differs less from a step counts as that step. */
const slackOf = (zoom: number) => (zoom >= 25 ? 2 : zoom >= 5 ? 0.5 : 0);

export const nextLarger = (zoom: number): number =>
  steps.find((step) => step > zoom + slackOf(zoom)) ?? largestZoom;

export const nextSmaller = (zoom: number, floor: number): number =>
  Math.max(floor, steps.findLast((step) => step < zoom - slackOf(zoom)) ?? floor);

/** The zoom after a turn of the wheel; two fingers on a pad turn it with Control held. */
export function wheelZoom(zoom: number, deltaY: number, isPinch: boolean): number {
  const turned = zoom * Math.exp(-deltaY * (isPinch ? 0.0085 : 0.0024));
  if (Math.round(turned) !== Math.round(zoom)) return turned;
  return zoom + (deltaY < 0 ? 5 : -5);
}

/** Another zoom around the middle of what is seen. */
export function zoomed({ zoom, x, y }: View, wanted: number, floor: number): View {
  const next = Math.min(largestZoom, Math.max(floor, wanted));
  const rounded = next < 1 ? Number(next.toFixed(3)) : Math.round(next);
  const scale = rounded > 100 ? rounded / zoom : 0;
  return { zoom: rounded, x: x * scale, y: y * scale };
}

export function zoomLabel(zoom: number): string {
  if (zoom < 0.1) return "<0.1%";
  return `${zoom < 1 ? Number(zoom.toPrecision(2)) : Math.round(zoom)}%`;
}
