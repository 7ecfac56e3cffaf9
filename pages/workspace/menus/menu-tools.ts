import type { Translate } from "@zundra/localization/strings";
import type { MenuItem } from "../kit/menus/menu-items.ts";
import type { MenuActions } from "../kit/menus/menu-state.ts";
import { offlineActionText, offlineProjectOf } from "../store/projects/offline-project.ts";
import type { WorkspaceController } from "../store/workspace-controller.ts";

/** What the menus of the window are made with. */
export interface MenuTools extends Pick<MenuActions, "openMenu" | "dialog"> {
  store: WorkspaceController;
  t: Translate;
}

/**
 * What needs a chat's files says when it can be done, while they lie on a device that is away. Without an id, the
 * chat is the open one or the next.
 */
export function whileOffline(
  { store, t }: Pick<MenuTools, "store" | "t">,
  chatId?: string,
): Pick<MenuItem, "title" | "disabled"> {
  const snapshot = store.getSnapshot();
  const project = offlineProjectOf(snapshot, chatId);
  if (!project) return {};
  return { disabled: true, title: offlineActionText(project, snapshot.devices, t) };
}
