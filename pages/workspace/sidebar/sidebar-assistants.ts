import { type ComponentType, createContext } from "react";
import type { RowProps } from "./sidebar-actions.ts";
import type { AssistantRow } from "./sidebar-rows.ts";

/** The assistants' part of the sidebar. Who draws it is loaded only where there are any. */
export interface SidebarAssistants {
  /** Stands below the heading, also while the group is closed. */
  notes: readonly AssistantRow[];
  rows: readonly AssistantRow[];
  archived: readonly AssistantRow[];
  Row: ComponentType<RowProps<AssistantRow>>;
  /** What can be done with the whole group. */
  Action: ComponentType<{ tabIndex: 0 | -1 }>;
}

export const SidebarAssistantsContext = createContext<SidebarAssistants | undefined>(undefined);
