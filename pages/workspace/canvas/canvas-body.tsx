import { artifactItemIcon } from "../facts/artifacts/artifact-kinds.ts";
import type { CanvasItem } from "../facts/artifacts/canvas-item.ts";
import { Icon } from "../kit/icons/icon.tsx";
import { RenderBoundary } from "../kit/render-boundary.tsx";
import { useTranslation } from "../store/language.tsx";
import { canvasBodies } from "./bodies.tsx";
import type { PanelModel } from "./panel-model.ts";
import { usePanelTools } from "./panel-tools.ts";
import { ProjectPreviewBar } from "./project/project-bar.tsx";
import { CodeView } from "./views/code-view.tsx";
import { DiffView } from "./views/diff-view.tsx";

const hasSomething = ({
  content,
  previewContent,
  diff,
  dataUrl,
  sheets,
  slides,
  entries,
}: CanvasItem) =>
  Boolean(
    content || previewContent || diff || dataUrl || sheets?.length || slides?.length || entries,
  );

/** These say themselves what cut off parts mean. */
const toldByView: readonly string[] = ["csv", "xlsx", "directory"];

/** The shown item in the view that suits it. */
export function CanvasBody({ model }: { model: PanelModel }) {
  const { t } = useTranslation();
  const { item, mode, group } = model;
  const { kind, error, truncated } = item;
  const isFlush = mode !== "preview" || ["directory", "html", "side-question"].includes(kind);
  const isWeb = mode !== "code" && (kind === "web" || kind === "project");
  const classes = ["canvas-body", isFlush && "is-flush", isWeb && "is-web"];
  const key = kind === "side-question" ? (item.sideQuestionId ?? item.id) : item.id;
  const isCut = truncated && mode !== "diff" && !toldByView.includes(kind);
  const isOfProject = group.primary.kind === "project" && kind !== "project" && !item.history;
  return (
    <>
      {error && hasSomething(item) && (
        <output className="canvas-note-bar canvas-history-notice">{error}</output>
      )}
      {isCut && <output className="canvas-note-bar">{t("local.canvas.beginning")}</output>}
      <div className={classes.filter(Boolean).join(" ")}>
        {isOfProject && (
          <ProjectPreviewBar root={group.primary.projectRoot ?? ""} group={group} item={item} />
        )}
        <RenderBoundary
          key={key}
          resetKey={item}
          fallback={<FailedItem item={item} reason={t("canvas.fileFailed")} />}
        >
          <ShownItem item={item} mode={mode} group={group} />
        </RenderBoundary>
      </div>
    </>
  );
}

const FailedItem = ({ item, reason }: { item: CanvasItem; reason: string }) => (
  <output className="canvas-empty-state is-error">
    <Icon name={artifactItemIcon(item)} />
    <strong>{item.title}</strong>
    <span>{reason}</span>
  </output>
);

function ShownItem({ item, mode, group }: Pick<PanelModel, "item" | "mode" | "group">) {
  const { t } = useTranslation();
  const { selectLines } = usePanelTools();
  const { kind, content = "", diff, filePath, language, lineRange, title, error, loading } = item;
  if (loading && !hasSomething(item)) {
    return (
      <output className="canvas-empty-state">
        <span className="spinner" />
        {t("canvas.loading")}
      </output>
    );
  }
  if (error && !hasSomething(item)) return <FailedItem item={item} reason={error} />;
  if (mode === "diff" && diff) return <DiffView diff={diff} path={filePath} label={title} />;
  const Body = canvasBodies[kind];
  if (mode === "preview" && kind !== "code" && kind !== "diff") {
    return <Body item={item} mode={mode} group={group} />;
  }
  return (
    <CodeView
      content={content}
      label={title}
      language={language || filePath}
      // What an agent has read begins where it began to read.
      {...(item.history === "read" ? { startLine: lineRange?.start } : { lineRange })}
      onSelectRange={selectLines}
    />
  );
}
