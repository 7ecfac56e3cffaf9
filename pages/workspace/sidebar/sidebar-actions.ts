import { createContext, useContext } from "react";
import type { WorkspaceMenus } from "../menus/use-workspace-menus.ts";
import type { WorkspaceController } from "../store/workspace-controller.ts";
import type { SidebarRow } from "./sidebar-rows.ts";

/** What the rows do. */
export interface SidebarActions {
  store: WorkspaceController;
  menus: WorkspaceMenus;
  // A sidebar that lies over the conversation then makes room.
  newChat: () => void;
  openChat: (chatId: string) => void;
  /** Begins a chat in it. */
  openProject: (projectId: string) => void;
  toggleSection: (section: string) => void;
  /** Shows or hides the projects of another device, by the key of its row. */
  toggleDevice: (key: string) => void;
}

/** In a narrow window the open sidebar lies over the conversation. */
export const isSidebarAbove = (): boolean => matchMedia("(width < 600px)").matches;

interface ActionOptions extends Pick<SidebarActions, "store" | "menus" | "toggleDevice"> {
  /** The chat stays among the unread ones while it is open. */
  keep: (chatId: string) => void;
}

export function sidebarActions({
  store,
  menus,
  keep,
  toggleDevice,
}: ActionOptions): SidebarActions {
  const makeRoom = () => {
    if (isSidebarAbove()) store.ui.setUi({ sidebarCollapsed: true });
  };
  return {
    store,
    menus,
    toggleDevice,
    newChat: () => {
      store.ui.setUi({ unreadOnly: false });
      store.chats.newChat();
      makeRoom();
    },
    openChat: (chatId) => {
      if (store.getSnapshot().unreadOnly) keep(chatId);
      void store.chats.selectChat(chatId);
      makeRoom();
    },
    openProject: (projectId) => {
      store.projects.useProject(projectId);
      makeRoom();
    },
    toggleSection: (section) => {
      const { archived, foldedSections: folded } = store.getSnapshot();
      const others = folded.filter((other) => other !== section);
      const isOpen = others.length === folded.length;
      if (section === "archived") store.ui.setUi({ archived: !archived });
      else store.ui.setUi({ foldedSections: isOpen ? [...folded, section] : others });
    },
  };
}

export const SidebarActionsContext = createContext<SidebarActions | undefined>(undefined);

export function useSidebarActions(): SidebarActions {
  const actions = useContext(SidebarActionsContext);
  if (!actions) throw new Error("The rows of the sidebar need its actions.");
  return actions;
}

export interface RowProps<Row extends SidebarRow> {
  row: Row;
  /** Where it begins in the list. */
  top: number;
  /** Further classes: how it takes part in a drag. */
  marks: string;
  /** Of all rows Tab stops at one; the arrow keys lead to the others. */
  tabIndex: 0 | -1;
}

/** What every row tells the list. */
export const rowFrame = ({ row, top }: Pick<RowProps<SidebarRow>, "row" | "top">) => ({
  "data-row": row.key,
  draggable: row.order !== undefined,
  style: { top },
});
