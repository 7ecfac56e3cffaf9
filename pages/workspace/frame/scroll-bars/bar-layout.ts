/** What a bar leaves free in its area, in pixels; `edge` towards the side at which lines end. */
export interface Insets {
  top: number;
  bottom: number;
  edge: number;
}

const usual: Insets = { top: 10, bottom: 16, edge: 4 };
const inDialogs: Insets = { top: 8, bottom: 8, edge: 4 };

/** By the class of the area. */
const insetsByArea: Readonly<Record<string, Insets>> = {
  "sidebar-scroll": { top: 10, bottom: 16, edge: 3 },
  conversation: { top: 10, bottom: 28, edge: 4 },
  "settings-content": { top: 20, bottom: 20, edge: 4 },
  "settings-nav": { top: 14, bottom: 14, edge: 3 },
  "workspace-search-results": { top: 12, bottom: 12, edge: 4 },
  "assistant-modal-body": inDialogs,
  "share-dialog-body": inDialogs,
  "question-body-scroll": inDialogs,
  "assistant-info-scroll": usual,
  "side-question-thread": usual,
  "schedule-sidebar-list": usual,
  "canvas-markdown-paper": usual,
  "canvas-directory": usual,
  "canvas-docx-stage": usual,
  "canvas-deck-rail": usual,
};

const areaClasses = Object.keys(insetsByArea);

/** The areas that have a bar of ours in place of the browser's. */
export const areaSelector = areaClasses.map((name) => `.${name}`).join(", ");

export const insetsOf = ({ classList }: Pick<Element, "classList">): Insets =>
  insetsByArea[areaClasses.find((name) => classList.contains(name)) ?? ""] ?? usual;

/** The width of a bar, and the least length of what one can take hold of. */
export const barWidth = 8;
const leastLength = 32;

export interface ScrolledArea {
  box: Pick<DOMRect, "left" | "right" | "top" | "width" | "height">;
  scrollTop: number;
  scrollHeight: number;
  clientHeight: number;
  isRightToLeft: boolean;
}

/** All in pixels of the window; the thumb's place is counted from the track's beginning. */
export interface BarLayout {
  left: number;
  top: number;
  height: number;
  thumbHeight: number;
  thumbTop: number;
  /** How far the content can be scrolled. */
  overflow: number;
}

/** Nothing where there is nothing to scroll, or no room for a bar. */
export function barLayout(
  area: ScrolledArea,
  { top, bottom, edge }: Insets,
): BarLayout | undefined {
  const { box, scrollTop, scrollHeight, clientHeight, isRightToLeft } = area;
  const overflow = scrollHeight - clientHeight;
  const height = box.height - top - bottom;
  if (overflow <= 1 || box.width < 2 || height < leastLength) return undefined;
  const share = Math.round((height * clientHeight) / scrollHeight);
  const thumbHeight = Math.min(height, Math.max(leastLength, share));
  const position = Math.max(0, Math.min(1, scrollTop / overflow));
  return {
    left: Math.round(isRightToLeft ? box.left + edge : box.right - edge - barWidth),
    top: Math.round(box.top + top),
    height: Math.round(height),
    thumbHeight,
    thumbTop: (height - thumbHeight) * position,
    overflow,
  };
}
