import { friendlyErrorText } from "../../../facts/errors/error-feedback.ts";
import { DiffCard, openChange } from "../../activity/changes/diff-card.tsx";
import { itemDiffText, parseUnifiedDiff } from "../../../facts/changes/unified-diff.ts";
import { ActivityRow } from "../../activity/row/activity-row.tsx";
import { pathDisplayLabel } from "../../../facts/paths/path-labels.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { DiffStats } from "../../../content/code/diff-view.tsx";
import { activityState } from "../../../content/turn-text.ts";
import { useChatFacts } from "../chat-facts.ts";
import { useTurnFacts } from "../turn/turn-facts.ts";
import type { ShownItem } from "../turn/turn-items.ts";

/** Files that the agent changed. */
export function FileChangeItem({ item }: { item: ShownItem }) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const { id: chatId, cwd } = useChatFacts();
  const { id: turnId } = useTurnFacts();
  const changes = (item.changes ?? []).filter(({ path }) => typeof path === "string");
  const diffs = changes.map((change) => parseUnifiedDiff(itemDiffText(change, item), change.path));
  const paths = changes.map(({ path }) => pathDisplayLabel(path, cwd).display || path);
  const [first] = changes;
  return (
    <ActivityRow
      id={item.id}
      icon="fileDiff"
      title={t("activity.filesChanged", { count: Math.max(1, changes.length) })}
      subtitle={paths.join(", ")}
      isCode
      onSubtitleClick={first && (() => openChange({ store, chatId, change: first, item, turnId }))}
      meta={
        <DiffStats
          added={diffs.reduce((sum, { added }) => sum + added, 0)}
          removed={diffs.reduce((sum, { removed }) => sum + removed, 0)}
        />
      }
      status={activityState(item)}
    >
      {(changes.length > 0 || Boolean(item.error)) && (
        <>
          <DiffCard changes={changes} cwd={cwd} item={item} chatId={chatId} />
          {Boolean(item.error) && (
            <p className="activity-alert">{friendlyErrorText(item.error, t)}</p>
          )}
        </>
      )}
    </ActivityRow>
  );
}
