import type { PreviewView } from "@zundra/protocol/records/previews";
import { FileIcon } from "../../kit/icons/file-icon.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { IconButton } from "../../kit/icon-button.tsx";
import { previewProjectByRoot } from "../../facts/paths/workspace-paths.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import type { ArtifactGroup } from "../../facts/artifacts/artifact-groups.ts";
import { displayPathParts } from "../../facts/artifacts/artifact-paths.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { projectPreviewItem } from "../../facts/artifacts/canvas-items.ts";
import { usePanelTools } from "../panel-tools.ts";
import { modeTexts, statusTexts } from "./project-texts.ts";
import "../view-bar.css";
import "./project-view.css";

interface ProjectPreviewBarProps {
  root: string;
  /** The project with its files. */
  group?: ArtifactGroup | undefined;
  /** What is shown below: the running project, or one of its files. */
  item: CanvasItem;
}

export const useProjectPreview = (root: string | undefined): PreviewView | undefined =>
  useWorkspaceValue(({ projectPreviews = [] }) =>
    root === undefined ? undefined : previewProjectByRoot(projectPreviews, root),
  );

/** How a project fares, and what can be done with it. Nothing for a folder without one. */
export function ProjectPreviewBar({ root, group, item }: ProjectPreviewBarProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const preview = useProjectPreview(root);
  if (!preview) return null;

  const { status, url, mode, available, error } = preview;
  const { controlProjectPreview, openProjectPreviewLocation } = store.previews;
  const isRunning = status === "running" && url !== undefined;
  const isBusy = status === "starting" || status === "stopping";
  const isStuck = error === "stop";
  const address = isRunning ? url.replace(/^http:\/\/|\/$/g, "") : t(modeTexts[mode]);
  return (
    <div className="canvas-view-bar artifact-project-bar">
      <output
        className="artifact-project-status"
        data-status={status}
        data-tooltip={isRunning ? url : t(modeTexts[mode])}
      >
        {isBusy ? <span className="spinner" /> : <span className={`menu-status-dot ${status}`} />}
        {t(statusTexts[status])}
      </output>
      <span className="artifact-project-address" data-tooltip={isRunning ? url : root}>
        <bdi dir={isRunning ? "ltr" : undefined}>{address}</bdi>
      </span>
      <ProjectFiles preview={preview} group={group} item={item} />
      <div className="canvas-bar-group">
        <IconButton
          icon={isRunning ? "refresh" : "play"}
          label={t(isRunning ? "artifact.project.restart" : "artifact.project.start")}
          disabled={isBusy || !available || isStuck}
          onClick={() => void controlProjectPreview(root, isRunning ? "restart" : "start")}
        />
        <IconButton
          icon="halt"
          label={t("artifact.project.stop")}
          disabled={!isRunning && status !== "starting" && !isStuck}
          onClick={() => void controlProjectPreview(root, "stop")}
        />
        <IconButton
          icon="external"
          label={t("canvas.openBrowser")}
          disabled={!isRunning}
          onClick={() => void openProjectPreviewLocation(root, "browser")}
        />
        <IconButton
          icon="folderOpen"
          label={t("artifact.project.folder")}
          onClick={() => void openProjectPreviewLocation(root, "folder")}
        />
      </div>
    </div>
  );
}

interface ProjectFilesProps extends Pick<ProjectPreviewBarProps, "group" | "item"> {
  preview: PreviewView;
}

/** Leads from the running project to its files and back. */
function ProjectFiles({ preview, group, item }: ProjectFilesProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openProjectFiles } = usePanelTools();
  const files = (group?.files ?? []).filter(({ kind }) => kind !== "project");
  if (files.length === 0) return null;

  const isProject = item.kind === "project";
  const { base, rel } = displayPathParts(item.filePath, preview.root) ?? {};
  const showProject = () => {
    if (isProject) return;
    const chatId = item.chatId ?? store.getSnapshot().selected ?? undefined;
    store.canvas.openCanvas(projectPreviewItem(preview, chatId));
  };
  return (
    <div className="segmented" role="tablist" aria-label={t("canvas.viewMode")}>
      <button type="button" role="tab" aria-selected={isProject} onClick={showProject}>
        {t("canvas.preview")}
      </button>
      <button
        type="button"
        role="tab"
        aria-selected={!isProject}
        className="artifact-project-files-btn"
        aria-haspopup="menu"
        aria-expanded="false"
        aria-label={t("artifact.project.files")}
        data-tooltip={
          isProject ? t("artifact.project.files") : (rel ?? t("artifact.project.files"))
        }
        onClick={(event) => openProjectFiles(event.currentTarget)}
      >
        {isProject ? (
          <>
            {t("artifact.project.filesShort")}
            <span className="segmented-count">{files.length}</span>
          </>
        ) : (
          <>
            <FileIcon filePath={item.filePath ?? ""} />
            <span className="segmented-label" dir="auto">
              {base ?? item.subtitle ?? item.title}
            </span>
          </>
        )}
        <Icon name="chevronDown" />
      </button>
    </div>
  );
}
