import { projectKindIcon } from "../projects/project-kind-icon.ts";
import { useChatProject } from "../projects/use-chat-project.ts";
import { referencePathTooltip } from "../mentions/references.ts";
import { useWorkspaceMenus } from "../menus/use-workspace-menus.ts";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../store/workspace-context.tsx";
import { BranchChip } from "./branch-chip.tsx";
import { ContextChip } from "./context-chip.tsx";

/** Where the agent works: for a new chat that can be chosen, for every one its branch. */
export function ContextBar({ isBusy }: { isBusy: boolean }) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const { projectMenu } = useWorkspaceMenus();
  const isNew = useWorkspaceValue(({ chat }) => chat === null);
  const place = useChatProject();
  return (
    <div className="context-bar">
      {isNew && (!store.api || store.api.projects) && (
        <ContextChip
          icon={projectKindIcon(place?.project ?? place)}
          name={t("shell.selectProject")}
          label={place?.name ?? t("shell.selectProject")}
          title={referencePathTooltip(place?.cwd, place?.name)}
          onOpen={projectMenu}
        />
      )}
      {place?.cwd && <BranchChip cwd={place.cwd} disabled={isBusy} />}
    </div>
  );
}
