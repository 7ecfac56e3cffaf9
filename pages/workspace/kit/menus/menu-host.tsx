import {
  createContext,
  useContext,
  useEffect,
  useLayoutEffect,
  useState,
  useSyncExternalStore,
} from "react";
import type { ReactNode } from "react";
import { MenuPopover } from "./menu-popover.tsx";
import { createMenuState } from "./menu-state.ts";
import type { MenuActions } from "./menu-state.ts";
import { useOverlayLayer } from "../overlay-layers.ts";
import { PromptDialog } from "../prompt-dialog.tsx";

const nothing = () => {};

const MenuContext = createContext<MenuActions>({
  openMenu: nothing,
  closeMenu: nothing,
  dialog: nothing,
  closeDialog: nothing,
});

/** Opens and closes the menu and the prompt dialog of the nearest host. */
export const useMenuHost = (): MenuActions => useContext(MenuContext);

/** Until the menu is there, a press elsewhere and Escape take the wish back. */
function useCancelPending(pending: HTMLElement | undefined, cancel: () => void) {
  useLayoutEffect(() => {
    if (!pending) return undefined;
    const onPress = (event: PointerEvent) => {
      if (!(event.target instanceof Node && pending.contains(event.target))) cancel();
    };
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopImmediatePropagation();
      cancel();
    };
    window.addEventListener("pointerdown", onPress, true);
    window.addEventListener("keydown", onKey, true);
    return () => {
      window.removeEventListener("pointerdown", onPress, true);
      window.removeEventListener("keydown", onKey, true);
    };
  }, [pending, cancel]);
}

/** Holds the one menu and the one prompt dialog of the page. */
export function MenuHost({ children }: { children: ReactNode }) {
  const [state] = useState(() => createMenuState());
  const { menu, pending, prompt } = useSyncExternalStore(state.subscribe, state.get);
  useCancelPending(pending, state.closeMenu);
  useOverlayLayer(menu !== undefined, 40, state.closeMenu);
  useEffect(() => state.leave, [state]);

  return (
    <MenuContext value={state}>
      {children}
      {menu && <MenuPopover key={menu.key} menu={menu} close={state.closeMenu} />}
      {prompt && (
        <PromptDialog key={prompt.title} options={prompt} close={() => state.closeDialog(prompt)} />
      )}
    </MenuContext>
  );
}
