import type { Translate } from "@zundra/localization/strings";
import type { MenuActions } from "../kit/menus/menu-state.ts";
import type { WorkspaceController } from "../store/workspace-controller.ts";

/** What the menus of the window are made with. */
export interface MenuTools extends Pick<MenuActions, "openMenu" | "dialog"> {
  store: WorkspaceController;
  t: Translate;
}
