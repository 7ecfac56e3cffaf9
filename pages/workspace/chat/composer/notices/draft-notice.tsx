import { useTranslation } from "../../../store/language.tsx";
import { draftKey } from "../../../store/drafts/draft-keys.ts";
import type { WorkspaceSnapshot } from "../../../store/snapshot.ts";
import { useWorkspaceValue } from "../../../store/workspace-context.tsx";

/** What can't be saved of the draft that is shown. */
function saveError(snapshot: WorkspaceSnapshot): string | undefined {
  const { draftSaveErrors, draft, attachments } = snapshot;
  const key = draftKey(snapshot);
  const error = draftSaveErrors.find((each) => each.key === key);
  const hasContent = draft.trim() !== "" || attachments.length > 0;
  return error?.clearing || hasContent ? error?.message : undefined;
}

/** Says that a draft may be lost, or that it is one which was sent and may not have arrived. */
export function DraftNotice() {
  const { t } = useTranslation();
  const error = useWorkspaceValue(saveError);
  const isRestored = useWorkspaceValue(({ draftRecovery }) => draftRecovery);
  const isHidden = useWorkspaceValue(({ settingsOpen }) => settingsOpen);
  if (isHidden || (!error && !isRestored)) return null;
  return (
    <p className="draft-notice" role={error ? "alert" : "status"}>
      {error ?? t("drafts.unconfirmed")}
    </p>
  );
}
