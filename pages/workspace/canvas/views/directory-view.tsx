import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { referencePathTooltip } from "../../facts/paths/references.ts";
import { withVisibleMarks } from "../../facts/visible-marks.ts";
import { FileIcon } from "../../kit/icons/file-icon.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import "../view-bar.css";
import "../project/project-view.css";

/** What is in a folder. */
export function CanvasDirectoryView({ item }: { item: CanvasItem }) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { entries = [], title, filePath, truncated } = item;
  const chatId = item.chatId ?? snapshot.selected ?? "";
  const open = (path: string) =>
    void store.canvas.openCanvasFile(chatId, path, {
      literalPath: true,
      ...(filePath && { parentDirectory: filePath }),
    });
  return (
    <>
      {entries.length === 0 ? (
        <output className="canvas-empty-state">{t("canvas.folderEmpty")}</output>
      ) : (
        <ul className="canvas-entries" aria-label={title}>
          {entries.map(({ name, path, kind }) => (
            <li key={path}>
              <button
                type="button"
                disabled={kind === "unavailable"}
                data-tooltip={
                  kind === "unavailable"
                    ? t("canvas.folderUnavailable")
                    : referencePathTooltip(path, name)
                }
                onClick={() => open(path)}
              >
                <FileIcon filePath={name} kind={kind} />
                <span className="canvas-entry-name" dir="auto">
                  {withVisibleMarks(name)}
                </span>
                {kind === "directory" && <Icon name="chevronRight" />}
              </button>
            </li>
          ))}
        </ul>
      )}
      {truncated && <output className="canvas-entries-note">{t("canvas.folderTruncated")}</output>}
    </>
  );
}
