import type { Menus, ShellWindow } from "../desktop-shell.ts";
import type { LayerWords } from "../in-page/overlay/labels.ts";
import type { KeyPress } from "../in-page/overlay/menu-keys.ts";
import type {
  ApplicationMenuMessage,
  KeysMessage,
  PopUpMenuRequest,
} from "../in-page/overlay/messages.ts";
import type { PageLayer } from "../page-layer.ts";
import { createMenuModel, type MenuModel } from "./menu-model.ts";
import type { RoleActions } from "./role-actions.ts";

interface Options {
  words: () => LayerWords;
  roles: RoleActions;
  windows: () => readonly ShellWindow[];
  platform?: NodeJS.Platform;
}

export interface OverlayMenus extends Menus {
  /** Does what keys do in the window's page that were pressed in a frame of it. */
  useKeys(window: ShellWindow, press: KeyPress): void;
}

export function createMenus(layer: PageLayer, options: Options): OverlayMenus {
  const { words, roles, windows, platform = process.platform } = options;
  let lastId = 0;
  const surroundings = { platform, roles, nextId: () => ++lastId };
  let applicationMenu: { message: ApplicationMenuMessage; model: MenuModel } | undefined;

  const tell = (window: ShellWindow) => {
    if (applicationMenu) layer.tell(window, { ...applicationMenu.message });
  };

  const use = (window: ShellWindow, item: unknown) =>
    applicationMenu?.model.actions.get(Number(item))?.(window);

  layer.onMessage((window, message) => {
    if (message.type === "ready") tell(window);
    if (message.type === "menu-command") use(window, message.item);
  });

  return {
    setApplicationMenu(items) {
      const model = createMenuModel(items, words(), surroundings);
      const message: ApplicationMenuMessage = {
        type: "application-menu",
        words: words(),
        items: model.entries,
        keys: model.keys,
        opensWithAlt: platform !== "darwin",
      };
      applicationMenu = { message, model };
      for (const window of windows()) tell(window);
    },

    useKeys(window, press) {
      const message: KeysMessage = { type: "keys", press };
      layer.tell(window, { ...message });
    },

    async popUp(window, items, at, name) {
      const { entries, actions } = createMenuModel(items, words(), surroundings);
      const request: PopUpMenuRequest = {
        type: "pop-up-menu",
        words: words(),
        items: entries,
        ...(at && { at }),
        ...(name && { name }),
      };
      // A page that goes away takes its menu with it.
      const chosen = await layer.ask(window, { ...request }).catch(() => null);
      if (chosen !== null) actions.get(Number(chosen))?.(window);
    },
  };
}
