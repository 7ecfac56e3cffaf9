import { pathBaseName } from "@zundra/protocol/paths";
import { movedTo } from "../../../facts/changes/change-diff.ts";
import type { FileChange } from "../../../facts/changes/change-diff.ts";
import { ArtifactOpenButton } from "../../../content/artifact-open-button.tsx";
import { FileIcon } from "../../../kit/icons/file-icon.tsx";
import { pathDisplayLabel } from "../../../facts/paths/path-labels.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import type { WorkspaceController } from "../../../store/workspace-controller.ts";
import type { ToolCallItem } from "../../../facts/tools/tool-call.ts";
import { DiffLines, DiffStats } from "../../../content/code/diff-view.tsx";
import { ScrollGroup } from "../../../content/scroll-group.tsx";
import { itemDiffText, parseUnifiedDiff } from "../../../facts/changes/unified-diff.ts";
import "./diff-card.css";

/** More lines of a file open in the canvas. */
const mostLines = 240;

interface ChangeOpening {
  store: WorkspaceController;
  chatId: string;
  change: FileChange;
  item?: ToolCallItem | undefined;
  turnId?: string | undefined;
}

/** Shows in the canvas what was changed in a file. */
export function openChange({ store, chatId, change, item, turnId }: ChangeOpening): void {
  if (!change.path) return;
  void store.canvas.openCanvasFile(chatId, change.path, {
    diff: itemDiffText(change, item),
    history: "change",
    viewMode: "diff",
    title: pathBaseName(change.path),
    ...(turnId && { turnId }),
  });
}

interface DiffCardProps {
  changes: readonly FileChange[];
  cwd?: string | undefined;
  item?: ToolCallItem | undefined;
  chatId: string;
}

/** What was changed, file by file. */
export function DiffCard({ changes, ...about }: DiffCardProps) {
  return changes.map((change, index) => (
    <FileDiff key={`${change.path}:${index}`} change={change} {...about} />
  ));
}

const shownPath = (path: string, cwd: string | undefined) =>
  pathDisplayLabel(path, cwd).display || path;

function FileDiff({
  change,
  cwd,
  item,
  chatId,
}: Omit<DiffCardProps, "changes"> & { change: FileChange }) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const path = shownPath(change.path, cwd);
  const goal = movedTo(change);
  const diff = parseUnifiedDiff(itemDiffText(change, item), change.path);
  const lines = diff.lines.filter(({ kind }) => kind !== "meta");
  const open = () => openChange({ store, chatId, change, item });
  const isCut = lines.length > mostLines && change.path !== "";
  return (
    <div className="diff-card">
      <div className="diff-card-header">
        <FileIcon filePath={path} />
        <code className="diff-card-path" dir="ltr">
          {path}
          {goal && ` → ${shownPath(goal, cwd)}`}
        </code>
        <DiffStats {...diff} />
        {change.path && <ArtifactOpenButton label={t("canvas.openInCanvas")} onClick={open} />}
      </div>
      {lines.length > 0 && (
        <ScrollGroup label={path} className="diff-card-lines">
          <DiffLines lines={isCut ? lines.slice(0, mostLines) : lines} />
        </ScrollGroup>
      )}
      {isCut && (
        <button type="button" className="diff-card-more" onClick={open}>
          {t("turn.expandCode", { count: lines.length })}
        </button>
      )}
    </div>
  );
}
