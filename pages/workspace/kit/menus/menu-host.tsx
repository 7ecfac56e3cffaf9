import { createContext, useContext, useState, useSyncExternalStore } from "react";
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

/** Holds the one menu and the one prompt dialog of the page. */
export function MenuHost({ children }: { children: ReactNode }) {
  const [state] = useState(() => createMenuState());
  const { menu, prompt } = useSyncExternalStore(state.subscribe, state.get);
  useOverlayLayer(menu !== undefined, 40, state.closeMenu);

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
