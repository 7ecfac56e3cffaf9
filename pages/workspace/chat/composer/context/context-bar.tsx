import type { Translate } from "@zundra/localization/strings";
import { type PlacedProject, projectPrimaryDevice } from "../../../facts/devices/project-device.ts";
import type { ChatProjectContext } from "../../../store/projects/chat-project-context.ts";
import { projectKindIcon } from "../../../facts/icons/project-kind-icon.ts";
import { useChatProject } from "../../../store/projects/use-chat-project.ts";
import { referencePathTooltip } from "../../../facts/paths/references.ts";
import { scopeName } from "../../../menus/composer-menus.ts";
import { useWorkspaceMenus } from "../../../menus/use-workspace-menus.ts";
import { useTranslation } from "../../../store/language.tsx";
import { isOfflineProject } from "../../../store/projects/offline-project.ts";
import type { WorkspaceSnapshot } from "../../../store/snapshot.ts";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { BranchChip } from "./branch-chip.tsx";
import { ContextChip } from "./context-chip.tsx";

/** Where exactly, and what the user may not expect there. */
function placeTip(
  { project, cwd, name }: ChatProjectContext,
  devices: WorkspaceSnapshot["devices"],
  t: Translate,
): string | undefined {
  const [only, ...others] = project?.replicas ?? [];
  if (isOfflineProject(project)) {
    const device = projectPrimaryDevice(project as PlacedProject, devices)?.name;
    return device
      ? t("shell.offlineLocalProjectHint", { device })
      : t("shell.offlineLocalPrivacyTooltip");
  }
  if (project?.kind === "desktop" && only && !only.online && others.length === 0) {
    return t("bridge.offlineSnapshotHint");
  }
  return referencePathTooltip(cwd, name);
}

/** Where the agent works: for a new chat that can be chosen, for every one its branch. */
export function ContextBar({ isBusy }: { isBusy: boolean }) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const { projectMenu, scopeMenu } = useWorkspaceMenus();
  const isNew = useWorkspaceValue(({ chat }) => chat === null);
  const place = useChatProject();
  /** Of a new chat without a project. */
  const folder = useWorkspaceValue(({ chat, module, config }) =>
    chat === null && module === "work" ? config : undefined,
  );
  const devices = useWorkspaceValue((snapshot) => snapshot.devices);
  return (
    <div className="context-bar">
      {isNew && (!store.api || store.api.projects) && (
        <ContextChip
          icon={projectKindIcon(place?.project ?? place)}
          name={t("shell.selectProject")}
          label={(!folder && place?.name) || t("shell.selectProject")}
          title={place && placeTip(place, devices, t)}
          onOpen={projectMenu}
        />
      )}
      {folder && store.api?.chats?.chooseFolder && (
        <ContextChip
          icon={folder.scope === "folder" ? "folder" : "briefcase"}
          name={t("scope.menuTitle")}
          label={scopeName(folder, t)}
          title={folder.cwd ?? undefined}
          onOpen={scopeMenu}
        />
      )}
      {place?.cwd && !isOfflineProject(place.project) && (
        <BranchChip cwd={place.cwd} disabled={isBusy} />
      )}
    </div>
  );
}
