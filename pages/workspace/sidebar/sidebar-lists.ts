import { isBotChatId } from "@zundra/protocol/chat-list";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { buildSidebarGroups } from "@zundra/protocol/sidebar-groups";
import type { DeviceGroup } from "../menus/projects/project-devices.ts";
import type { ProjectGroup } from "../store/projects/project-group.ts";
import type { ChatRow, SidebarState } from "../store/snapshot.ts";

export interface SidebarLists {
  pinned: readonly ChatRow[];
  projects: readonly ProjectGroup[];
  /** What lies on the account's other devices, by device. */
  elsewhere?: readonly DeviceGroup<ProjectGroup>[];
  /** Neither pinned nor in a project. */
  recent: readonly ChatRow[];
  archivedProjects: readonly ProjectGroup[];
  /** But for those of archived projects. */
  archivedChats: readonly ChatRow[];
}

type Order = Pick<SidebarState, "pinnedProjects" | "pinnedOrder" | "pinSort">;

/** Which chat stands where. `chats` begin with the newest. Conversations with assistants stand elsewhere. */
export function sidebarLists(
  all: readonly ChatRow[],
  projects: readonly ProjectRecord[],
  { pinnedProjects, pinnedOrder, pinSort }: Order,
): SidebarLists {
  const chats = all.filter(({ id }) => !isBotChatId(id));
  const options = { pinnedProjects, pinnedOrder, sort: pinSort };
  const groups = buildSidebarGroups(chats, projects, "all", options);
  const hasArchived = projects.some(({ state }) => state === "archived");
  const archivedProjects = hasArchived
    ? buildSidebarGroups(chats, projects, "all", { ...options, archived: true }).projects.filter(
        ({ state }) => state === "archived",
      )
    : [];
  const inArchived = new Set(archivedProjects.flatMap((project) => project.chats));
  return {
    pinned: groups.pinned,
    projects: groups.projects,
    recent: groups.recent,
    archivedProjects,
    archivedChats: chats.filter((chat) => chat.archived && !inArchived.has(chat)),
  };
}

/** All that decides where a chat stands. */
const placeFields = [
  "id",
  "archived",
  "pinned",
  "module",
  "scope",
  "cwd",
  "projectId",
  "createdAt",
  "updatedAt",
  "lastTurnActivityAt",
] as const satisfies readonly (keyof ChatRow)[];

/**
 * The chats of before when all of them stand where they stood, so that a new title or state builds no
 * list anew.
 */
export function keepPlaces(
  before: readonly ChatRow[],
  now: readonly ChatRow[],
): readonly ChatRow[] {
  if (before.length !== now.length) return now;
  const isKept = now.every((chat, index) => {
    const known = before[index];
    return chat === known || placeFields.every((field) => chat[field] === known?.[field]);
  });
  return isKept ? before : now;
}
