import type { PreviewView } from "@zundra/protocol/records/previews";
import type { Translate } from "@zundra/localization/strings";
import type { ArtifactGroup } from "../../facts/artifacts/artifact-groups.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { projectPreviewItem } from "../../facts/artifacts/canvas-items.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { NetworkNote } from "../network-note.tsx";
import { CanvasWebView } from "../web/web-view.tsx";
import { ProjectPreviewBar, useProjectPreview } from "./project-bar.tsx";
import { errorTexts, hintTexts, statusTexts } from "./project-texts.ts";
import { projectDisplayTitle } from "./project-title.ts";
import "../view-bar.css";
import "./project-view.css";

interface ProjectViewProps {
  item: CanvasItem;
  /** The project with its files. */
  group?: ArtifactGroup | undefined;
}

/** A project that runs beside the chat, or could; without one, those that there are. */
export function ProjectPreviewView({ item, group }: ProjectViewProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const preview = useProjectPreview(item.projectRoot);
  if (!item.projectRoot) return <ProjectChooser />;
  if (!preview) {
    return <output className="canvas-empty-state">{t("artifact.project.unavailable")}</output>;
  }
  const { root, status, url, entry = url, offline } = preview;
  return (
    <>
      <ProjectPreviewBar root={root} group={group} item={item} />
      {offline && (
        <NetworkNote allow={() => void store.previews.controlProjectPreview(root, "start")} />
      )}
      {status === "running" && entry !== undefined ? (
        <CanvasWebView
          key={`${url} ${offline ?? false}`}
          item={{ ...item, kind: "web", url: entry }}
          hasBar={false}
          onOpenExternally={() => void store.previews.openProjectPreviewLocation(root, "browser")}
        />
      ) : (
        <RestingProject preview={preview} item={item} group={group} />
      )}
    </>
  );
}

function ProjectChooser() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { projectPreviews = [], selected } = snapshot;
  return (
    <ul className="canvas-entries" aria-label={t("artifact.projects")}>
      {projectPreviews.map((preview) => (
        <li key={preview.root}>
          <button
            type="button"
            onClick={() =>
              store.canvas.openCanvas(projectPreviewItem(preview, selected ?? undefined))
            }
          >
            <Icon name="window" />
            <span className="canvas-entry-name" dir="auto" data-tooltip={preview.root}>
              {preview.title}
            </span>
            <span className="canvas-entry-state">{t(statusTexts[preview.status])}</span>
            <Icon name="chevronRight" />
          </button>
        </li>
      ))}
    </ul>
  );
}

interface RestingProjectProps extends ProjectViewProps {
  preview: PreviewView;
}

/** Why the project doesn't show itself, and the way to it. */
function RestingProject({ preview, item, group }: RestingProjectProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { root, status, available, error, entryPaths } = preview;
  const { controlProjectPreview, refreshProjectPreviews } = store.previews;
  const isBusy = status === "starting" || status === "stopping";
  return (
    <div className="canvas-browser-stage">
      <div className="canvas-empty-state">
        {isBusy ? <span className="spinner" /> : <Icon name="window" />}
        <strong dir="auto" data-tooltip={root}>
          {projectDisplayTitle(item, group?.files ?? [item])}
        </strong>
        <p>{whyNot(preview, t)}</p>
        {!isBusy && error !== "stop" && (
          <div className="canvas-empty-actions">
            <button
              type="button"
              className={error || !available ? "button" : "button primary"}
              onClick={() =>
                void (available
                  ? controlProjectPreview(root, "start")
                  : refreshProjectPreviews(entryPaths))
              }
            >
              {t(available ? "artifact.project.start" : "artifact.project.checkAgain")}
            </button>
          </div>
        )}
      </div>
    </div>
  );
}

function whyNot(preview: PreviewView, t: Translate): string {
  const { status, available, installedOutside, error, mode } = preview;
  if (error) return t(errorTexts[error]);
  if (installedOutside) return t("local.project.installedOutside");
  if (!available) return t("artifact.project.dependencies");
  return t(status === "stopped" ? hintTexts[mode] : statusTexts[status]);
}
