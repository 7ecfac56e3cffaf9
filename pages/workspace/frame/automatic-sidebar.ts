import { useEffect, useLayoutEffect } from "react";
import { useWorkspace } from "../store/workspace-context.tsx";

/** In pixels: below the first there is no room for a sidebar, from the second on there is again. */
const narrow = 780;
const wide = 860;

export const hasSidebarRoom = (): boolean => window.innerWidth >= narrow;

/** Closes the sidebar in a narrow window, and brings back only what it has closed itself. */
export function useAutomaticSidebar(): void {
  const { store } = useWorkspace();
  useEffect(() => {
    let hasClosed = false;
    const follow = () => {
      const { sidebarCollapsed } = store.getSnapshot();
      if (!sidebarCollapsed) hasClosed = false;
      if (!hasSidebarRoom() && !sidebarCollapsed) {
        hasClosed = true;
        store.ui.setUi({ sidebarCollapsed: true });
      } else if (window.innerWidth >= wide && sidebarCollapsed && hasClosed) {
        hasClosed = false;
        store.ui.setUi({ sidebarCollapsed: false });
      }
    };
    follow();
    window.addEventListener("resize", follow, { passive: true });
    return () => window.removeEventListener("resize", follow);
  }, [store]);
}

/** Whoever opens or closes the sidebar with the keyboard goes on where the other button stands. */
export function useSidebarFocus(isCollapsed: boolean): void {
  useLayoutEffect(() => {
    const { activeElement: active, body } = document;
    if (!active || active === body || active.checkVisibility()) return;
    const next = isCollapsed ? ".sidebar-open-btn" : ".sidebar-top > button";
    document.querySelector<HTMLElement>(next)?.focus({ preventScroll: true });
  }, [isCollapsed]);
}
