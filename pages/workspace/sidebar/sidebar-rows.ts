import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { ChatRow, SidebarState } from "../store/snapshot.ts";
import type { WorkspaceController } from "../store/workspace-controller.ts";
import { pinnedItems } from "./pinned-items.ts";
import { pinnedOrders, projectOrder, type RowOrder } from "./row-order.ts";
import type { SidebarAssistants } from "./sidebar-assistants.ts";
import type { ProjectGroup } from "../store/projects/project-group.ts";
import type { SidebarLists } from "./sidebar-lists.ts";

export type SectionId = "assistants" | "pinned" | "projects" | "chats" | "archived";

interface Row {
  /** The same as long as it shows the same thing. */
  key: string;
  /** What is free above it, in pixels. */
  gap?: number;
  section?: SectionId | undefined;
  /** Among its siblings it can be moved. */
  order?: RowOrder | undefined;
}

export interface SectionRow extends Row {
  kind: "section";
  section: SectionId;
  isOpen: boolean;
  canFold: boolean;
  /** The chats that nobody sees while it is closed. */
  hidden: readonly string[];
  /** What its title tells of archived ones. */
  count: number;
}

export interface GroupRow extends Row {
  kind: "group";
  name: string;
  /** Under which the user's folding is kept. */
  foldKey: string;
  /** Nothing for pinned chats, which stand together there without being all of the project's. */
  project?: ProjectGroup;
  /** Of pinned chats. */
  place?: ProjectRecord | undefined;
  isOpen: boolean;
  canFold: boolean;
  hidden: readonly string[];
}

/** Above the projects of another device. */
export interface DeviceRow extends Row {
  kind: "device";
  /** Absent where nobody knows it. */
  name: string | undefined;
  isOnline: boolean;
  isOpen: boolean;
  canFold: boolean;
  hidden: readonly string[];
}

export interface ChatEntryRow extends Row {
  kind: "chat";
  chatId: string;
  isNested: boolean;
}

export interface MoreRow extends Row {
  kind: "more";
  projectId: string;
  /** All are shown, and could be fewer. */
  isAll: boolean;
}

/** Drawn by the assistants' own part: somebody to talk to, or a note about them. */
export interface AssistantRow extends Row {
  kind: "assistant";
  /** Nothing for a note. */
  chatId?: string;
  /** In pixels. */
  height: number;
}

interface PlainRow extends Row {
  kind: "new-chat" | "new-project" | "no-unread";
}

export type SidebarRow =
  SectionRow | GroupRow | DeviceRow | AssistantRow | ChatEntryRow | MoreRow | PlainRow;

export interface SidebarView extends Pick<
  SidebarState,
  "collapsedProjects" | "foldedSections" | "groupLimits" | "archived" | "unreadOnly"
> {
  canAddProject: boolean;
  /** The devices whose projects are shown, by the key of their row. */
  openDevices?: readonly string[];
}

/** In pixels. */
export const rowHeight = (row: SidebarRow): number => {
  const { kind } = row;
  if (kind === "assistant") return row.height;
  // A line, and the button below it.
  if (kind === "no-unread") return 28 + 24;
  return kind === "new-chat" || kind === "new-project" ? 28 : 24;
};
const sectionGap = 12;
const groupGap = 4;

const shownChats = 5;

const idsOf = (chats: readonly ChatRow[]) => chats.map(({ id }) => id);

const entry = (chat: ChatRow, isNested = false, order?: RowOrder): ChatEntryRow => ({
  kind: "chat",
  key: `chat:${chat.id}`,
  chatId: chat.id,
  isNested,
  order,
  section: undefined,
});

const plainRows = new WeakMap<ChatRow, ChatEntryRow>();

/** A chat outside of projects: there may be thousands, of which a new one leaves the others' rows as they are. */
function plainRow(chat: ChatRow): ChatEntryRow {
  const known = plainRows.get(chat);
  if (known) return known;
  const row = entry(chat);
  plainRows.set(chat, row);
  return row;
}

type AssistantRows = Pick<SidebarAssistants, "notes" | "rows" | "archived">;

const chatsOf = (rows: readonly AssistantRow[]) =>
  rows.flatMap(({ chatId }) => (chatId === undefined ? [] : [chatId]));

/** The lists as the rows that one sees, one below the other. */
export function sidebarRows(
  lists: SidebarLists,
  view: SidebarView,
  {
    store,
    projects,
    assistants,
    isAssistantWanted = false,
  }: {
    store: Pick<WorkspaceController, "chatList">;
    projects: readonly ProjectRecord[];
    assistants?: AssistantRows | undefined;
    /** One of them wants the user. */
    isAssistantWanted?: boolean;
  },
): SidebarRow[] {
  const { unreadOnly, collapsedProjects, groupLimits } = view;
  const { pinned, recent, archivedProjects, archivedChats } = lists;

  const archivedMates = assistants?.archived ?? [];
  const archivedCount = archivedProjects.length + archivedChats.length + archivedMates.length;

  const section = (
    id: SectionId,
    hidden: () => string[],
    rows: () => SidebarRow[],
  ): SidebarRow[] => {
    const isFolded = id === "archived" ? !view.archived : view.foldedSections.includes(id);
    const isOpen = unreadOnly || !isFolded;
    const heading: SectionRow = {
      kind: "section",
      key: `section:${id}`,
      section: id,
      gap: sectionGap,
      isOpen,
      canFold: !unreadOnly,
      hidden: isOpen ? [] : hidden(),
      count: archivedCount,
    };
    if (!isOpen) return [heading];
    const own = rows();
    // Each is made for one section, and there may be thousands.
    for (const row of own) row.section = id;
    return [heading, ...own];
  };

  const projectRows = (project: ProjectGroup, index: number, order?: RowOrder): SidebarRow[] => {
    const { id, chats } = project;
    const canFold = chats.length > 0 && !unreadOnly;
    const isOpen = !canFold || !collapsedProjects.includes(id);
    const limit = unreadOnly ? Infinity : (groupLimits[id] ?? shownChats);
    const heading: GroupRow = {
      kind: "group",
      key: `project:${id}`,
      gap: index > 0 ? groupGap : 0,
      name: project.name,
      foldKey: id,
      project,
      isOpen,
      canFold,
      order,
      hidden: isOpen ? [] : idsOf(chats),
    };
    const more: MoreRow = {
      kind: "more",
      key: `more:${id}`,
      projectId: id,
      isAll: limit > shownChats,
    };
    if (!isOpen) return [heading];
    const hasMore = !unreadOnly && chats.length > shownChats;
    return [
      heading,
      ...chats.slice(0, limit).map((chat) => entry(chat, true)),
      ...(hasMore ? [more] : []),
    ];
  };

  const pinnedRows = (): SidebarRow[] => {
    const items = pinnedItems(lists.pinned, projects);
    const orders = pinnedOrders(items, store);
    return items.flatMap(({ key, chats, group }): SidebarRow[] => {
      if (!group) return chats.map((chat) => entry(chat, false, orders.all));
      const isOpen = unreadOnly || !collapsedProjects.includes(key);
      const heading: GroupRow = {
        kind: "group",
        key,
        name: group.name,
        foldKey: key,
        place: group.project,
        isOpen,
        canFold: !unreadOnly,
        order: orders.all,
        hidden: isOpen ? [] : idsOf(chats),
      };
      const within = orders.within(key);
      return [heading, ...(isOpen ? chats.map((chat) => entry(chat, true, within)) : [])];
    });
  };

  const groups = unreadOnly
    ? lists.projects.filter(({ chats }) => chats.length > 0)
    : lists.projects;
  const groupOrder = projectOrder(
    groups.map(({ id }) => `project:${id}`),
    store,
  );

  const devices = (lists.elsewhere ?? [])
    .map((device) => ({
      ...device,
      items: device.items.filter(({ chats }) => !unreadOnly || chats.length > 0),
    }))
    .filter(({ items }) => items.length > 0);
  const deviceRows = ({ key: id, name, isOnline, items }: (typeof devices)[number]) => {
    const key = `device:${id}`;
    const isOpen = unreadOnly || view.openDevices?.includes(key) === true;
    const chats = items.flatMap((project) => idsOf(project.chats));
    const heading: DeviceRow = {
      kind: "device",
      key,
      gap: groupGap,
      name,
      isOnline,
      isOpen,
      canFold: !unreadOnly,
      hidden: isOpen ? [] : chats,
    };
    return [heading, ...(isOpen ? items.flatMap((project) => projectRows(project, 0)) : [])];
  };

  const isEmpty = pinned.length + groups.length + devices.length + recent.length === 0;
  const withNotes = ([heading, ...rows]: SidebarRow[]): SidebarRow[] => {
    const notes = (assistants?.notes ?? []).map(
      (row) => ({ ...row, section: "assistants" }) as const,
    );
    return heading ? [heading, ...notes, ...rows] : notes;
  };
  return [
    { kind: "new-chat", key: "new-chat" },
    ...(groups.length + devices.length === 0 && !unreadOnly && view.canAddProject
      ? [{ kind: "new-project", key: "new-project" } as const]
      : []),
    ...(assistants
      ? withNotes(
          section(
            "assistants",
            () => chatsOf(assistants.rows),
            () => assistants.rows.map((row) => ({ ...row })),
          ),
        )
      : []),
    ...(pinned.length > 0 ? section("pinned", () => idsOf(pinned), pinnedRows) : []),
    ...(groups.length + devices.length > 0
      ? section(
          "projects",
          () =>
            [...groups, ...devices.flatMap(({ items }) => items)].flatMap(({ chats }) =>
              idsOf(chats),
            ),
          () => [
            ...groups.flatMap((group, index) => projectRows(group, index, groupOrder)),
            ...devices.flatMap(deviceRows),
          ],
        )
      : []),
    ...(recent.length > 0
      ? section(
          "chats",
          () => idsOf(recent),
          () => recent.map(plainRow),
        )
      : []),
    ...(unreadOnly && isEmpty && !isAssistantWanted
      ? [{ kind: "no-unread", key: "no-unread" } as const]
      : []),
    ...(archivedCount > 0 && !unreadOnly
      ? section(
          "archived",
          () => [],
          () => [
            ...archivedMates.map((row) => ({ ...row })),
            ...archivedProjects.flatMap((group, index) => projectRows(group, index)),
            ...archivedChats.map((chat) => entry(chat)),
          ],
        )
      : []),
  ];
}
