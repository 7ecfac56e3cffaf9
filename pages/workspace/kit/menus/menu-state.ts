import type { MenuItems, MenuPoint } from "./menu-items.ts";
import type { PromptDialogOptions } from "../prompt-dialog.tsx";

export interface OpenMenu {
  /** Another one for every menu that opens. */
  key: number;
  anchor: HTMLElement;
  items: MenuItems;
  /** Opens above the anchor where there is room. */
  above: boolean;
  /** Ends where the anchor ends. */
  end: boolean;
  /** Where the pointer was, for a context menu. */
  point?: MenuPoint | undefined;
}

interface MenuState {
  menu?: OpenMenu | undefined;
  prompt?: PromptDialogOptions | undefined;
}

/** What is open: at most one menu and one prompt dialog. */
export function createMenuState() {
  let state: MenuState = {};
  let lastKey = 0;
  const listeners = new Set<() => void>();

  const change = (patch: MenuState) => {
    state = { ...state, ...patch };
    for (const listener of listeners) listener();
  };

  const closeMenu = () => {
    if (state.menu) change({ menu: undefined });
  };

  return {
    get: () => state,

    subscribe: (listener: () => void) => {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },

    openMenu(anchor: HTMLElement, items: MenuItems, above = false, end = false, point?: MenuPoint) {
      if (!anchor.isConnected || (anchor === state.menu?.anchor && !point)) {
        closeMenu();
        return;
      }
      lastKey += 1;
      change({ menu: { key: lastKey, anchor, items, above, end, point } });
    },

    closeMenu,

    dialog(prompt: PromptDialogOptions) {
      change({ menu: undefined, prompt });
    },

    /** Closes this prompt, or whichever is open: what a prompt does may have opened the next one. */
    closeDialog(prompt = state.prompt) {
      if (prompt === state.prompt) change({ prompt: undefined });
    },
  };
}

export type MenuActions = Pick<
  ReturnType<typeof createMenuState>,
  "openMenu" | "closeMenu" | "dialog" | "closeDialog"
>;
