import { isBotChatId } from "@zundra/protocol/chat-list";
import {
  memo,
  useCallback,
  useContext,
  useDeferredValue,
  useEffect,
  useMemo,
  useState,
} from "react";
import { AccountAvatar } from "../kit/account/account-avatar.tsx";
import { useAccountProfile } from "../kit/account/account-profile.ts";
import { IconButton } from "../kit/icon-button.tsx";
import { useLocalBridgeStatus } from "../kit/devices/bridge-status.ts";
import { placesOf } from "../menus/projects/project-devices.ts";
import { isCurrentProject } from "../menus/projects/project-menus.tsx";
import { useWorkspaceMenus } from "../menus/use-workspace-menus.ts";
import { useTranslation } from "../store/language.tsx";
import { isOfflineProject } from "../store/projects/offline-project.ts";
import type { ProjectGroup } from "../store/projects/project-group.ts";
import type { ChatRow, WorkspaceSnapshot } from "../store/snapshot.ts";
import { useWorkspace, useWorkspaceValue } from "../store/workspace-context.tsx";
import { UpdateButton } from "../updates/update-button.tsx";
import { type Attention, attentionClass, attentionOf, wantsAttention } from "./attention.ts";
import { SidebarResizer } from "./resizer.tsx";
import { sidebarActions, SidebarActionsContext } from "./sidebar-actions.ts";
import { SidebarAssistantsContext } from "./sidebar-assistants.ts";
import { SidebarList } from "./sidebar-list.tsx";
import { keepPlaces, type SidebarLists, sidebarLists } from "./sidebar-lists.ts";
import { sidebarRows } from "./sidebar-rows.ts";
import "./sidebar.css";

function UnreadFilterButton() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { unreadOnly } = snapshot;
  const attention = useWorkspaceValue(attentionOf);
  const { waiting, unread } = attention;
  const count = unread.size;
  const told =
    waiting.size > 0
      ? t("shell.pending")
      : count > 0
        ? t("sidebar.unreadCount", { count })
        : t("sidebar.unreadFilter");
  return (
    <span className="sidebar-bell">
      <IconButton
        id="unreadFilterBtn"
        icon="bell"
        label={unreadOnly ? t("sidebar.showAllChats") : told}
        className={attentionClass(attention)}
        aria-pressed={unreadOnly}
        onClick={() => store.ui.setUi({ unreadOnly: !unreadOnly })}
      />
      {!unreadOnly && waiting.size + count > 0 && <span className="sidebar-bell-dot" />}
    </span>
  );
}

function Top() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { searchShown } = snapshot;
  return (
    <div className="sidebar-top">
      <IconButton
        icon="sidebar"
        label={t("sidebar.close")}
        aria-expanded="true"
        onClick={() => store.ui.showSidebar(false)}
      />
      <span className="sidebar-top-actions">
        <IconButton
          icon="search"
          label={t("sidebar.search")}
          aria-pressed={searchShown}
          onClick={() => store.ui.setUi({ searchShown: !searchShown, search: "" })}
        />
        <UnreadFilterButton />
      </span>
    </div>
  );
}

/** What the list leaves out, and the way back. */
function UnreadBar({ attention: { waiting, unread } }: { attention: Attention }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const count = new Set([...waiting, ...unread]).size;
  return (
    <section className="unread-filter-bar" aria-label={t("sidebar.unreadFilter")}>
      <span>{t("sidebar.unreadHeader", { count })}</span>
      {unread.size > 0 && (
        <button
          type="button"
          className="chip-button"
          onClick={() => void store.chatList.markAllRead()}
        >
          <span>{t("sidebar.markAllRead")}</span>
        </button>
      )}
      <IconButton
        icon="x"
        label={t("sidebar.showAllChats")}
        onClick={() => store.ui.setUi({ unreadOnly: false })}
      />
    </section>
  );
}

function Footer() {
  const { t } = useTranslation();
  const { settings } = useWorkspaceMenus();
  const { name, email } = useAccountProfile();
  return (
    <footer className="sidebar-footer">
      <button
        type="button"
        id="accountBtn"
        aria-label={`${name}, ${t("settings.title")}`}
        onClick={() => settings()}
      >
        <AccountAvatar />
        <span className="account-text">
          <span dir="auto">{name}</span>
          <span className="account-detail">{email}</span>
        </span>
      </button>
      <UpdateButton />
      <IconButton
        icon="gear"
        className="sidebar-settings-btn"
        label={t("settings.title")}
        onClick={() => settings()}
      />
    </footer>
  );
}

/** Selects the chats; the same ones as long as each stands where it stood. */
function chatPlaces(): (snapshot: WorkspaceSnapshot) => readonly ChatRow[] {
  let known: readonly ChatRow[] = [];
  let last = known;
  return ({ chats }) => {
    // Asked after every change, also each letter of a draft.
    if (chats !== last) known = keepPlaces(known, chats);
    last = chats;
    return known;
  };
}

/** So many chats more or fewer come only from elsewhere, never from what the user does. */
const manyChats = 100;

const noChats: readonly ChatRow[] = [];

/**
 * The chats, each where it stands. Thousands that come at once are listed step by step, as soon as the
 * page has nothing else to do.
 */
function useListedChats(): readonly ChatRow[] {
  const [selectPlaces] = useState(chatPlaces);
  const chats = useWorkspaceValue(selectPlaces);
  // Also those of last time, when the page begins.
  const before = useDeferredValue(chats, noChats);
  return Math.abs(chats.length - before.length) > manyChats ? before : chats;
}

function Chats() {
  const { store, snapshot } = useWorkspace();
  const menus = useWorkspaceMenus();
  const chats = useListedChats();
  const attention = useWorkspaceValue(attentionOf);
  const [kept, setKept] = useState<string>();
  const [openDevices, setOpenDevices] = useState<readonly string[]>([]);
  const bridge = useLocalBridgeStatus(store);

  const { projects, projectId, devices, pinnedProjects, pinnedOrder, pinSort } = snapshot;
  const { unreadOnly } = snapshot;
  if (!unreadOnly && kept !== undefined) setKept(undefined);
  // Without the filter, what is unread changes no list.
  const wanted = unreadOnly ? attention : undefined;
  const lists = useMemo(() => {
    const listed = wanted
      ? chats.filter(({ id }) => id === kept || wantsAttention(wanted, id))
      : chats;
    const all = sidebarLists(listed, projects, { pinnedProjects, pinnedOrder, pinSort });
    const { here, elsewhere } = placesOf(store, all.projects, { projects, devices }, bridge);
    // In an empty one there is nothing to see or to do until its device is back.
    const isOfUse = (project: ProjectGroup) =>
      !isOfflineProject(project) || project.chats.length > 0 || project.id === projectId;
    return {
      ...all,
      projects: here,
      elsewhere: elsewhere.map((group) => ({ ...group, items: group.items.filter(isOfUse) })),
    };
  }, [
    chats,
    wanted,
    kept,
    projects,
    projectId,
    pinnedProjects,
    pinnedOrder,
    pinSort,
    store,
    devices,
    bridge,
  ]);

  const openDevice = useCallback(
    (key: string) => setOpenDevices((open) => (open.includes(key) ? open : [...open, key])),
    [],
  );
  const actions = useMemo(() => {
    const toggleDevice = (key: string) =>
      setOpenDevices((open) =>
        open.includes(key) ? open.filter((other) => other !== key) : [...open, key],
      );
    return sidebarActions({ store, menus, keep: setKept, toggleDevice });
  }, [store, menus]);

  return (
    <SidebarActionsContext value={actions}>
      {unreadOnly && <UnreadBar attention={attention} />}
      <Rows
        lists={lists}
        openDevices={openDevices}
        openDevice={openDevice}
        canAddProject={menus.canAddProject}
      />
    </SidebarActionsContext>
  );
}

interface RowsProps {
  lists: SidebarLists & Required<Pick<SidebarLists, "elsewhere">>;
  openDevices: readonly string[];
  openDevice: (key: string) => void;
  canAddProject: boolean;
}

/** A step of its own: between two components, everything else has its turn. */
const Rows = memo(function Rows({ lists, openDevices, openDevice, canAddProject }: RowsProps) {
  const { store, snapshot } = useWorkspace();
  const { projects, collapsedProjects, foldedSections, groupLimits } = snapshot;
  const { archived, unreadOnly } = snapshot;

  const { elsewhere } = lists;
  // Whoever works in a project sees where it stands, and finds it there afterwards.
  const activeDevice = useWorkspaceValue((now) => {
    const group = elsewhere.find(({ items }) =>
      items.some((project) => isCurrentProject(now, project)),
    );
    return group && `device:${group.key}`;
  });
  useEffect(() => {
    if (activeDevice) openDevice(activeDevice);
  }, [activeDevice, openDevice]);

  const assistants = useContext(SidebarAssistantsContext);
  const isAssistantWanted = useWorkspaceValue((now) => {
    const { waiting, unread } = attentionOf(now);
    return [...waiting, ...unread].some(isBotChatId);
  });
  const rows = useMemo(() => {
    const open = activeDevice ? [...openDevices, activeDevice] : openDevices;
    const folding = { collapsedProjects, foldedSections, groupLimits, openDevices: open };
    const view = { ...folding, archived, unreadOnly };
    return sidebarRows(
      lists,
      { ...view, canAddProject },
      { store, projects, assistants, isAssistantWanted },
    );
  }, [
    lists,
    collapsedProjects,
    foldedSections,
    groupLimits,
    openDevices,
    activeDevice,
    archived,
    unreadOnly,
    canAddProject,
    store,
    projects,
    assistants,
    isAssistantWanted,
  ]);
  return <SidebarList rows={rows} />;
});

/** All chats and projects, at the start of the window. */
export function WorkspaceSidebar() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const isCovered = useWorkspaceValue(
    ({ canvasExpanded, canvasOpen, canvasItem }) =>
      canvasExpanded && canvasOpen && canvasItem !== null,
  );
  const close = () => store.ui.setUi({ sidebarCollapsed: true });
  return (
    <>
      <aside id="sidebar" className="sidebar" aria-label={t("sidebar.label")} inert={isCovered}>
        <Top />
        <Chats />
        <Footer />
        <SidebarResizer />
      </aside>
      <div className="sidebar-shade" role="presentation" onClick={close} />
    </>
  );
}
