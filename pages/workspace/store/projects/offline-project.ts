import type { Translate } from "@zundra/localization/strings";
import { projectForChat, projectHasPath } from "@zundra/protocol/paths";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { projectPrimaryDevice } from "../../facts/devices/project-device.ts";
import type { Notices } from "../notices.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceState } from "../workspace-state.ts";

type Place = Pick<
  WorkspaceSnapshot,
  "chat" | "chats" | "projects" | "projectId" | "config" | "devices"
>;

/** Its files lie on a device that is away. */
export const isOfflineProject = (project?: Partial<ProjectRecord> | null): boolean =>
  project?.storageMode === "local" && project.available === false;

/** When what needs the project's files can be done. */
export function offlineActionText(
  project: ProjectRecord,
  devices: WorkspaceSnapshot["devices"],
  t: Translate,
): string {
  const device = projectPrimaryDevice(project as never, devices)?.name;
  return device
    ? t("shell.offlineActionUnavailableNamed", { device })
    : t("shell.offlineActionUnavailable");
}

/** The project of a chat, of the open one or of the next one, if its device is away. */
export function offlineProjectOf(snapshot: Place, chatId?: string): ProjectRecord | undefined {
  const { chat: open, chats, projects, projectId, config } = snapshot;
  const chat = chatId && open?.id !== chatId ? chats.find(({ id }) => id === chatId) : open;
  const project = chat
    ? projectForChat(chat, projects)
    : (projects.find(({ id }) => id === projectId) ??
      (config.scope === "folder"
        ? projects.find((each) => !each.state && projectHasPath(each, config.cwd))
        : undefined));
  return isOfflineProject(project) ? project : undefined;
}

/** True when something can't be done because the project's device is away, which the user is told. */
export function refusesOffline(
  {
    state,
    translate,
    notices,
  }: { state: WorkspaceState; translate: Translate; notices: Pick<Notices, "setNotice"> },
  chatId?: string,
): boolean {
  const snapshot = state.getSnapshot();
  const project = offlineProjectOf(snapshot, chatId);
  if (project) notices.setNotice(offlineActionText(project, snapshot.devices, translate), true);
  return project !== undefined;
}
