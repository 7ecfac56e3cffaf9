import type { LineRange } from "../paths/tool-paths.ts";
import { useTranslation } from "../store/language.tsx";
import type { ArtifactGroup } from "./artifact-groups.ts";
import { canvasBodies } from "./bodies.tsx";
import type { CanvasItem } from "./canvas-item.ts";
import type { CanvasViewMode } from "./canvas-items.ts";
import { CodeView } from "./code-view.tsx";
import { DiffView } from "./diff-view.tsx";
import { NamedItem } from "./named-item.tsx";

interface StageContentProps {
  item: CanvasItem;
  /** Nothing when it can only be named. */
  mode: CanvasViewMode | undefined;
  group: ArtifactGroup | undefined;
  onSelectRange: (range?: LineRange, text?: string) => void;
}

/** The shown item, as far as it can be shown. */
export function StageContent({ item, mode, group, onSelectRange }: StageContentProps) {
  const { t } = useTranslation();
  const { content = "", diff, filePath, language, lineRange, title, error } = item;
  if (item.loading && !content) {
    return <output className="stage-note">{t("canvas.loading")}</output>;
  }
  const Body = canvasBodies[item.kind];
  if (!mode) return <NamedItem item={item} />;
  return (
    <>
      {error && <output className="stage-note">{error}</output>}
      {item.truncated && mode !== "diff" && (
        <output className="stage-note">{t("local.canvas.beginning")}</output>
      )}
      {mode === "diff" && <DiffView diff={diff ?? content} path={filePath} label={title} />}
      {mode === "code" && (
        <CodeView
          content={content}
          label={title}
          language={language || filePath}
          // What an agent has read begins where it began to read.
          {...(item.history === "read" ? { startLine: lineRange?.start } : { lineRange })}
          onSelectRange={onSelectRange}
        />
      )}
      {mode === "preview" && <Body item={item} mode={mode} group={group} />}
    </>
  );
}
