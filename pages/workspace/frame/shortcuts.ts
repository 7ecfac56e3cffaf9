import { useEffect } from "react";
import type { WorkspaceMenus } from "../menus/use-workspace-menus.ts";
import type { WorkspaceController } from "../store/workspace-controller.ts";
import { hasSidebarRoom } from "./automatic-sidebar.ts";

interface Shortcut {
  key: string;
  /** Shift must be up; other shortcuts don't look at it. */
  withoutShift?: boolean;
  /** A browser keeps these keys for itself. */
  isDesktopOnly?: boolean;
  act: () => unknown;
}

interface ShortcutOptions {
  store: WorkspaceController;
  menus: Pick<WorkspaceMenus, "addNewProject">;
  toggleStage: () => void;
}

/** Beside the search the sidebar tells where one is, if there is room for it. */
function openSearch({ ui }: WorkspaceController): void {
  ui.setUi({ searchShown: true, ...(hasSidebarRoom() && { sidebarCollapsed: false }) });
  // Its field is in the page only after it was drawn.
  requestAnimationFrame(() =>
    document.getElementById("chatSearch")?.focus({ preventScroll: true }),
  );
}

/** With the Control or Command key. */
const shortcutsOf = ({ store, menus, toggleStage }: ShortcutOptions): readonly Shortcut[] => {
  const { ui, chats, getSnapshot } = store;
  const desktop = { isDesktopOnly: true };
  return [
    { key: "n", withoutShift: true, ...desktop, act: chats.newChat },
    { key: "o", withoutShift: true, ...desktop, act: menus.addNewProject },
    { key: "b", act: () => ui.showSidebar(getSnapshot().sidebarCollapsed) },
    { key: "\\", act: toggleStage },
    { key: ",", act: () => ui.setUi({ settingsOpen: true, settingsTab: "general" }) },
    { key: "k", act: () => openSearch(store) },
    { key: "[", ...desktop, act: () => chats.stepNavigation(-1) },
    { key: "]", ...desktop, act: () => chats.stepNavigation(1) },
    { key: "1", ...desktop, act: () => chats.activateModule("work") },
    { key: "2", ...desktop, act: () => chats.activateModule("code") },
  ];
};

const isBrowserPage = () => document.documentElement.dataset.client === "web";

export function useShortcuts({ store, menus, toggleStage }: ShortcutOptions): void {
  useEffect(() => {
    const shortcuts = shortcutsOf({ store, menus, toggleStage });
    const onKeyDown = (event: KeyboardEvent) => {
      // With Alt, some keyboards write signs such as "[".
      if (event.defaultPrevented || event.altKey || !(event.metaKey || event.ctrlKey)) return;
      const key = event.key.toLowerCase();
      const shortcut = shortcuts.find(
        (each) =>
          each.key === key &&
          !(each.withoutShift && event.shiftKey) &&
          !(each.isDesktopOnly && isBrowserPage()),
      );
      const isReset = event.shiftKey && event.code === "Digit0" && !isBrowserPage();
      // Where the menu of the program has this key, it acts by itself.
      const resets = isReset && !store.api?.app?.onResetLayout;
      if (!shortcut && !resets) return;
      event.preventDefault();
      if (shortcut) shortcut.act();
      else store.canvas.resetLayout({ includeWindow: true });
    };
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, [store, menus, toggleStage]);
}
