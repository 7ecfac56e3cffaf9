import { useLayoutEffect } from "react";

/** The scroll bars show themselves only for scrolling that the user did; they forget it so long after, in ms. */
const ownScrolling = 60;

/** Brings the part of a page into view that a link names; without one, its beginning. */
export function useSectionInView(
  contentId: string,
  tab: string | undefined,
  section: string | null,
): void {
  useLayoutEffect(() => {
    const area = document.getElementById(contentId);
    if (!area) return undefined;
    const show = () => {
      const place = section && area.querySelector(`#${CSS.escape(section)}`);
      if (section && !place) return;
      area.dataset.programmaticScroll = "true";
      if (place) place.scrollIntoView({ block: "nearest" });
      else area.scrollTop = 0;
    };
    show();
    // What the page opens because of the link is there by then.
    const frame = section ? requestAnimationFrame(show) : 0;
    const end = setTimeout(() => delete area.dataset.programmaticScroll, ownScrolling);
    return () => {
      cancelAnimationFrame(frame);
      clearTimeout(end);
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another page begins at its top
  }, [contentId, tab, section]);
}
