import { pagePrepared } from "./before-open.ts";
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
  /** Whose menu waits until the page is prepared. */
  pending?: HTMLElement | undefined;
  prompt?: PromptDialogOptions | undefined;
}

/** What is open: at most one menu and one prompt dialog. */
export function createMenuState(prepared: () => Promise<unknown> | undefined = pagePrepared) {
  let state: MenuState = {};
  let requests = 0;
  const listeners = new Set<() => void>();

  const change = (patch: MenuState) => {
    state = { ...state, ...patch };
    for (const listener of listeners) listener();
  };

  /** Opens when the page is prepared, unless something else was asked or closed until then. */
  const open = async (patch: () => MenuState) => {
    requests += 1;
    const request = requests;
    const ready = prepared();
    // Without anybody to wait for it opens at once, in the same task as the click.
    if (ready) await ready;
    if (request === requests) change({ ...patch(), pending: undefined });
  };

  const closeMenu = () => {
    requests += 1;
    if (state.menu || state.pending) change({ menu: undefined, pending: undefined });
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
      const isSame = anchor === state.menu?.anchor || anchor === state.pending;
      if (isSame && !point) {
        closeMenu();
        return;
      }
      change({ pending: anchor });
      void open(() =>
        anchor.isConnected ? { menu: { key: requests, anchor, items, above, end, point } } : {},
      );
    },

    closeMenu,

    dialog(prompt: PromptDialogOptions) {
      closeMenu();
      void open(() => ({ prompt }));
    },

    /** Closes this prompt, or whichever is open: what a prompt does may have opened the next one. */
    closeDialog(prompt = state.prompt) {
      if (prompt === state.prompt) change({ prompt: undefined });
    },

    /** Drops what waits to open. */
    leave: () => {
      requests += 1;
    },
  };
}

export type MenuActions = Pick<
  ReturnType<typeof createMenuState>,
  "openMenu" | "closeMenu" | "dialog" | "closeDialog"
>;
