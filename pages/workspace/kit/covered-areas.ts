/** What lies above the page: it hides pages of the web, too, which have a layer of their own. */
const layers = [
  ".popover",
  ".zundra-tooltip",
  ".composer-suggest",
  ".overlay",
  ".overlay > [role='dialog']",
  ".sidebar-shade",
].join(", ");

/** The places of everything that lies above the page at the moment, with the line around it, in pixels of the window. */
export const coveredAreas = (): DOMRect[] =>
  [...document.querySelectorAll(layers)]
    .filter((layer) => layer.checkVisibility())
    .map((layer) => {
      const { x, y, width, height } = layer.getBoundingClientRect();
      return new DOMRect(x - 1, y - 1, width + 2, height + 2);
    });
