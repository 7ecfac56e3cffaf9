/** What lies above the page: it hides pages of the web, too, which have a layer of their own. */
const layers = [
  ".popover",
  ".zundra-tooltip",
  ".composer-suggest",
  ".overlay",
  ".overlay > [role='dialog']",
  ".sidebar-shade",
].join(", ");

/** The place of something above the page, and how round its corners are, in pixels of the window. */
export interface CoveredArea {
  place: DOMRect;
  radius: number;
}

/** Everything that lies above the page at the moment, with the line around it. */
export const coveredAreas = (): CoveredArea[] =>
  [...document.querySelectorAll(layers)]
    .filter((layer) => layer.checkVisibility())
    .map((layer) => {
      const { x, y, width, height } = layer.getBoundingClientRect();
      const radius = parseFloat(getComputedStyle(layer).borderTopLeftRadius) || 0;
      return {
        place: new DOMRect(x - 1, y - 1, width + 2, height + 2),
        radius: radius && radius + 1,
      };
    });
