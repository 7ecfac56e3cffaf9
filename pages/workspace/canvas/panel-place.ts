/** What scrolls to the side, and what is read from top to bottom. */
const wide = ".canvas-table-wrap, .canvas-code-scroll";
const reading = ".canvas-markdown-paper, .canvas-docx-stage";

interface Column {
  pane: Element;
  left: number;
}

/** Keeps the reader's place while the panel becomes as wide as the window, and when it comes back. */
export class PanelPlace {
  /** How far the narrow panel was scrolled to the side. */
  #column: Column | undefined;

  /** Changes the width; whoever reads goes on where they were. */
  keep(panel: Element, isExpanding: boolean, change: () => void): void {
    const goOn = holdLine(panel.querySelector(reading));
    const pane = panel.querySelector(wide);
    const before = isExpanding ? undefined : this.#columnOf(pane);
    this.#column = isExpanding && pane?.scrollLeft ? { pane, left: pane.scrollLeft } : undefined;
    change();
    requestAnimationFrame(() => {
      if (before) before.pane.scrollLeft = before.left;
      goOn?.();
    });
  }

  /** Unless the wide panel was scrolled since, or shows something else. */
  #columnOf(pane: Element | null): Column | undefined {
    if (!this.#column || this.#column.pane !== pane) return undefined;
    const most = pane.scrollWidth - pane.clientWidth;
    const expected = Math.min(this.#column.left, most);
    return Math.abs(pane.scrollLeft - expected) <= 1 ? this.#column : undefined;
  }
}

/** Takes the line at the top of a text; what it gives puts that line there again. */
function holdLine(pane: Element | null): (() => void) | undefined {
  const text = pane?.querySelector(".markdown");
  if (!pane || !text || pane.scrollTop === 0) return undefined;
  const { top } = pane.getBoundingClientRect();
  const { left, width } = text.getBoundingClientRect();
  const range = document.caretRangeFromPoint(left + Math.min(24, width / 2), top + 12);
  if (!range || !text.contains(range.startContainer)) return undefined;
  const offset = range.getBoundingClientRect().top - top;
  return () => {
    const way = range.getBoundingClientRect().top - pane.getBoundingClientRect().top - offset;
    if (pane.isConnected && Math.abs(way) > 1) pane.scrollTop += way;
  };
}
