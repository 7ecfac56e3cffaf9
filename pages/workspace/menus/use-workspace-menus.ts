import { useMemo } from "react";
import { useMenuHost } from "../kit/menus/menu-host.tsx";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";
import { chatMenus } from "./chat-menu.ts";
import { composerMenus } from "./composer-menus.ts";
import type { MenuTools } from "./menu-tools.ts";
import { modelMenus } from "./model-menus.ts";
import { projectMenus } from "./projects/project-menus.tsx";

function workspaceMenus(tools: MenuTools) {
  const { store } = tools;
  return {
    ...chatMenus(tools),
    ...projectMenus(tools),
    ...composerMenus(tools),
    ...modelMenus(tools),

    /** Opens the settings there, and has them read anew. */
    settings: (settingsTab = "general", settingsSection: string | null = null): void => {
      store.ui.setUi({ settingsOpen: true, settingsTab, settingsSection });
      if (settingsTab !== "models") store.settings.refreshSettings().catch(() => undefined);
    },
  };
}

export type WorkspaceMenus = ReturnType<typeof workspaceMenus>;

/**
 * The menus of the window, each opened by its name with the element that it belongs to. What they show
 * is read when they open, so nobody who uses them is drawn again for it.
 */
export function useWorkspaceMenus(): WorkspaceMenus {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const host = useMenuHost();
  return useMemo(() => workspaceMenus({ store, t, ...host }), [store, t, host]);
}
