import { chatInProject, isAbsolutePath, projectHasPath } from "@zundra/protocol/paths";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { buildSidebarGroups } from "@zundra/protocol/sidebar-groups";
import type { MenuPoint, MenuRow } from "../../kit/menus/menu-items.ts";
import { referencePathTooltip } from "../../facts/paths/references.ts";
import { revealLabel } from "../../facts/paths/reveal-label.ts";
import { placesOf } from "./project-devices.ts";
import { confirmDeleteProject } from "../projects/delete-project.tsx";
import { FolderConsent } from "../projects/folder-consent.tsx";
import { newProjects } from "../projects/new-project.tsx";
import { projectKindIcon } from "../../facts/icons/project-kind-icon.ts";
import type { ProjectGroup } from "../../store/projects/project-group.ts";
import type { NewProjectOptions } from "../../store/projects/cloud-projects.ts";
import { isOfflineProject } from "../../store/projects/offline-project.ts";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";
import type { MenuTools } from "../menu-tools.ts";

/** One of them stands in the sidebar. */
const newProjectButtons = ".sidebar-empty-action, [data-section=projects] .icon-button";

const separator = { separator: true } as const;

function projectGroups(snapshot: WorkspaceSnapshot): ProjectGroup[] {
  const { chats, projects, pinnedProjects, pinnedOrder, pinSort } = snapshot;
  const options = { pinnedProjects, pinnedOrder, sort: pinSort };
  return buildSidebarGroups(chats, projects, "code", options).allProjects;
}

/** Where the open chat works, or the next one. */
export function isCurrentProject(snapshot: WorkspaceSnapshot, group: ProjectGroup): boolean {
  const { chat, config, projectId, module } = snapshot;
  if (chat) return chatInProject(chat, group);
  if (config.scope !== "folder") return false;
  return projectId
    ? group.id === projectId
    : module === "code" && projectHasPath(group, config.cwd);
}

/** Choosing a project, making one, and what can be done with each. */
export function projectMenus(tools: MenuTools) {
  const { store, t, openMenu, dialog } = tools;

  const newProject = newProjects(tools);
  const { rows: newProjectRows, promptCloudProject, connectGitProject } = newProject;
  const canAddProject = newProjectRows.length > 0;

  /** Where there is but one way, it is taken at once. */
  const addNewProject = (event?: { currentTarget: EventTarget }): void => {
    if (newProjectRows.length < 2) {
      void store.projects.addProject();
      return;
    }
    const pressed = event?.currentTarget;
    const anchor =
      pressed instanceof HTMLElement
        ? pressed
        : (document.querySelector<HTMLElement>(newProjectButtons) ?? document.body);
    openMenu(anchor, [{ heading: t("shell.newProject") }, ...newProjectRows]);
  };

  const projectMenuItems = (): MenuRow[] => {
    const snapshot = store.getSnapshot();
    const all = projectGroups(snapshot);
    const current = all.find((group) => isCurrentProject(snapshot, group));
    const pinned = snapshot.chats.filter((chat) => chat.pinned);
    // Where the device is away, there is nothing to do in an empty one.
    const groups = all.filter(
      (group) =>
        !isOfflineProject(group) ||
        group === current ||
        group.chats.length > 0 ||
        pinned.some((chat) => chatInProject(chat, group)),
    );
    const heading: MenuRow[] = [{ heading: t("shell.projects") }];
    const add: MenuRow = {
      id: "project:new",
      label: t("shell.newProject"),
      icon: "plus",
      ...(newProjectRows.length < 2
        ? { action: () => store.projects.addProject() }
        : { submenu: { title: t("shell.newProject"), items: newProjectRows } }),
    };
    const row = (group: ProjectGroup): MenuRow => ({
      id: `project:${group.id}`,
      label: group.name,
      title: group.remoteUrl ?? referencePathTooltip(group.cwd, group.name),
      icon: projectKindIcon(group),
      checked: group === current,
      action: () => store.projects.useProject(group.id),
    });
    const { here, elsewhere } = placesOf(store, groups, snapshot);
    const others: MenuRow = {
      id: "project:other-devices",
      label: t("devices.other"),
      icon: "laptop",
      activeChild: elsewhere.some(({ items }) => items.some((group) => group === current)),
      submenu: {
        title: t("devices.other"),
        items: elsewhere.flatMap(({ name, isOnline, items }, index) => [
          ...(index > 0 ? [separator] : []),
          {
            heading: name ?? t("devices.generic"),
            headingStatus: isOnline ? "online" : "offline",
            headingStatusLabel: t(isOnline ? "general.deviceOnline" : "general.deviceOffline"),
          } as const,
          ...items.map(row),
        ]),
      },
    };
    return [
      ...(groups.length > 0 ? heading : []),
      ...here.map(row),
      ...(elsewhere.length > 0 ? [others] : []),
      ...(groups.length > 0 ? [separator] : []),
      ...(canAddProject ? [add] : []),
      {
        id: "project:none",
        label: t("shell.noProject"),
        icon: "folderOff",
        checked: !current,
        action: store.projects.clearProject,
      },
    ];
  };

  const rename = ({ id, name }: ProjectGroup) =>
    dialog({
      title: t("shell.renameProject"),
      label: t("shell.projectName"),
      initial: name,
      submit: (typed) => void store.projects.renameProject(id, typed).catch(() => undefined),
    });

  const folderRows = ({ cwd }: ProjectGroup): MenuRow[] => {
    if (!isAbsolutePath(cwd)) return [];
    const { reveal } = store.api?.projects ?? {};
    const show: MenuRow = {
      label: revealLabel(t),
      icon: "folderOpen",
      action: () => reveal?.(cwd),
    };
    const copy: MenuRow = {
      label: t("shell.copyPath"),
      icon: "copy",
      action: () => navigator.clipboard.writeText(cwd),
    };
    return [...(reveal ? [show] : []), copy];
  };

  /** What brings its files to the cloud, or back here. */
  const cloudRows = (group: ProjectGroup): MenuRow[] => {
    const { id, cwd, kind, storageMode, defaultWorkspaceId, remoteUrl } = group;
    const { enableCloud, keepFilesLocal, checkout, preflight } = store.api?.projects ?? {};
    const isShared = kind === "cloud" || kind === "remote-git" || storageMode === "git";
    const share = () => {
      let choice: NewProjectOptions = {};
      dialog({
        title: t("shell.cloudSync"),
        confirm: t("common.save"),
        content: (
          <FolderConsent
            folder={cwd ?? ""}
            check={preflight}
            onProtected={() => store.setNotice(t("shell.protectedCloudFolder"), true)}
            onChange={(changed) => (choice = changed)}
          />
        ),
        submit: () =>
          choice.cloudSync && store.projects.enableProjectCloud(id, choice.excludedFiles),
      });
    };
    const keep = (workspaceId: string) =>
      dialog({
        title: t("shell.useLocalOnly"),
        message: t("shell.localPrivacy"),
        confirm: t("common.save"),
        submit: async () => {
          await keepFilesLocal?.(workspaceId);
          await store.chatList.refreshList();
        },
      });
    const rows: (MenuRow | false)[] = [
      storageMode === "local" &&
        enableCloud !== undefined &&
        !isOfflineProject(group) && { label: t("shell.cloudSync"), icon: "cloud", action: share },
      kind === "desktop" &&
        storageMode === "cloud" &&
        keepFilesLocal !== undefined &&
        typeof defaultWorkspaceId === "string" && {
          label: t("shell.useLocalOnly"),
          icon: "folder",
          action: () => keep(defaultWorkspaceId),
        },
      isShared &&
        checkout !== undefined && {
          label: t("shell.openLocally"),
          icon: "folderOpen",
          action: () => checkout(id),
        },
      typeof remoteUrl === "string" && {
        label: t("shell.copyRepoUrl"),
        icon: "copy",
        action: () => navigator.clipboard.writeText(remoteUrl),
      },
    ];
    return rows.filter((row) => row !== false);
  };

  const projectRowItems = (group: ProjectGroup): MenuRow[] => {
    const { id } = group;
    const { projects, pinnedProjects } = store.getSnapshot();
    const { archive, deleteInfo, delete: remove } = store.api?.projects ?? {};
    const isArchived = group.state === "archived";
    const pin: MenuRow = {
      id: "project:pin",
      label: t(pinnedProjects.includes(id) ? "shell.unpin" : "shell.pin"),
      icon: "pin",
      action: () => store.chatList.toggleProjectPin(id),
    };
    const archiveRow: MenuRow = {
      id: "project:archive",
      label: t(isArchived ? "chatMenu.unarchive" : "chatMenu.archive"),
      icon: isArchived ? "unarchive" : "archive",
      action: () => store.projects.setProjectArchived(id, !isArchived),
    };
    const removeRow: MenuRow = {
      id: "project:remove",
      label: t("shell.removeProject"),
      title: t("shell.removeProjectDesc"),
      icon: "x",
      action: () => store.projects.removeProject(id),
    };
    const deleteRow: MenuRow = {
      id: "project:delete",
      label: t("chatMenu.delete"),
      icon: "trash",
      tone: "danger",
      action: () => confirmDeleteProject(group as ProjectRecord, tools),
    };
    return [
      ...(isArchived ? [] : [pin]),
      {
        id: "project:rename",
        label: t("chatMenu.rename"),
        icon: "pencil",
        disabled: !projects.some((project) => project.id === id),
        action: () => rename(group),
      },
      ...(isOfflineProject(group) ? [] : folderRows(group)),
      ...cloudRows(group),
      separator,
      ...(archive ? [archiveRow] : []),
      ...(isArchived ? [] : [removeRow]),
      ...(deleteInfo && remove ? [deleteRow] : []),
    ];
  };

  const sortItems = (): MenuRow[] => {
    const { pinSort } = store.getSnapshot();
    const choice = (value: typeof pinSort, key: string): MenuRow => ({
      id: `sort:${value}`,
      label: t(key),
      checked: pinSort === value,
      action: () => store.ui.setUi({ pinSort: value }),
    });
    return [choice("updated", "shell.sortLastUpdated"), choice("manual", "shell.sortManual")];
  };

  return {
    /** Only with a cloud workspace. */
    promptCloudProject,
    connectGitProject,
    /** Where it isn't the only way to a new project. */
    openFolder: newProjectRows.length > 1 ? newProject.openFolder : undefined,
    canAddProject,
    addNewProject,
    /** Where the chat works. */
    projectMenu: (anchor: HTMLElement): void => openMenu(anchor, projectMenuItems(), true),
    projectRowMenu: (group: ProjectGroup, anchor: HTMLElement, point?: MenuPoint): void =>
      openMenu(anchor, projectRowItems(group), false, false, point),
    /** The order of what is pinned. */
    sortMenu: (anchor: HTMLElement): void => openMenu(anchor, sortItems, false, true),
  };
}
