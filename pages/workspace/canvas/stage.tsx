import { type CSSProperties, useEffect, useState } from "react";
import { canvasSurfaceFor } from "../layout-rules.ts";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";
import type { LineRange } from "../paths/tool-paths.ts";
import type { CanvasItem } from "./canvas-item.ts";
import { summarizeArtifacts } from "./artifact-groups.ts";
import { defaultCanvasViewMode, isSameCanvasItem } from "./canvas-items.ts";
import { StageContent } from "./stage-content.tsx";
import { StageFiles } from "./stage-files.tsx";
import { StageHeader } from "./stage-header.tsx";
import { StageResizer } from "./stage-resizer.tsx";
import { stageModes } from "./stage-modes.ts";
import { useStageWidth } from "./stage-width.ts";
import "./stage.css";

/** Lines of the shown item that the user has marked. */
export interface StageSelection {
  itemId: string;
  range: LineRange;
  text: string;
}

/** What was made, beside the conversation. `items`: all that the chat has made. */
export function Stage({ items }: { items: readonly CanvasItem[] }) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { canvasItem: item, canvasOpen, canvasViewMode, canvasExpanded, chat } = snapshot;
  const [selection, setSelection] = useState<StageSelection>();
  const width = useStageWidth();
  useEffect(() => {
    if (item && canvasOpen) store.canvas.markCanvasViewed(item);
  }, [store, item, canvasOpen]);
  if (!item || !canvasOpen) return null;

  const summary = summarizeArtifacts(items, chat?.cwd);
  const modes = stageModes(item);
  const wanted = canvasViewMode ?? defaultCanvasViewMode(item);
  const mode = modes.includes(wanted) ? wanted : modes[0];
  const group = summary.allGroups.find(({ files }) =>
    files.some((file) => isSameCanvasItem(file, item)),
  );
  const isSideChat = item.kind === "side-question";
  return (
    <div
      className="canvas-panel-slot"
      data-surface={canvasSurfaceFor(item.kind)}
      style={{ "--stage-w": `${width}px` } as CSSProperties}
    >
      <aside
        className="canvas-panel"
        aria-label={t(isSideChat ? "sideQuestion.title" : "canvas.title")}
      >
        {!canvasExpanded && <StageResizer width={width} />}
        {item.kind !== "schedule" && (
          <StageHeader
            item={item}
            mode={mode}
            modes={modes}
            summary={summary}
            selection={selection?.itemId === item.id ? selection : undefined}
          />
        )}
        <StageFiles item={item} files={summary.changedFiles} cwd={chat?.cwd} />
        <div className="canvas-body">
          <StageContent
            key={isSideChat ? (item.sideQuestionId ?? item.id) : item.id}
            item={item}
            mode={mode}
            group={group}
            onSelectRange={(range, text = "") =>
              setSelection(range && { itemId: item.id, range, text })
            }
          />
        </div>
      </aside>
    </div>
  );
}
