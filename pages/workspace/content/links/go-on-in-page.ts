import { shownItem } from "../../store/canvas/canvas-tabs.ts";
import type { WorkspaceController } from "../../store/workspace-controller.ts";

/**
 * Who has just opened a page of the web gets the keyboard there as soon as there is something to see, unless they have
 * begun something else by then.
 */
export function goOnInPage({ browser, getSnapshot }: WorkspaceController): void {
  const item = shownItem(getSnapshot());
  if (item?.kind !== "web" || !browser.isThere) return;
  const id = browser.browserTabIdFor(item);
  const waiting = new AbortController();
  const { signal } = waiting;
  const end = () => waiting.abort();
  for (const type of ["keydown", "pointerdown"]) {
    document.addEventListener(type, end, { capture: true, signal });
  }
  const look = () => {
    const { hasDocument, error } = browser.tabOf(id) ?? {};
    if (!hasDocument && !error) return;
    end();
    if (!error) browser.command(id, "focus");
  };
  signal.addEventListener("abort", browser.subscribe(look));
  look();
}
