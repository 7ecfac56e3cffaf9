import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { SidebarGroup } from "@zundra/protocol/sidebar-groups";
import type { ChatRow } from "../snapshot.ts";

/** A project, or a folder that is none, with the chats that work in it. */
export type ProjectGroup = SidebarGroup<ChatRow, ProjectRecord>;
