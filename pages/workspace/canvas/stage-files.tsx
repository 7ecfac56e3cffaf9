import { useEffect, useRef } from "react";
import { pathBaseName } from "@zundra/protocol/paths";
import { parseUnifiedDiff } from "../activity/changes/unified-diff.ts";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";
import { DiffStats } from "../transcript/code/diff-view.tsx";
import { displayPathParts } from "./artifact-paths.ts";
import type { CanvasItem } from "./canvas-item.ts";
import { isSameCanvasItem } from "./canvas-items.ts";

interface StageFilesProps {
  item: CanvasItem;
  /** The files that agents have changed. */
  files: readonly CanvasItem[];
  cwd: string | null | undefined;
}

/** Leads from one changed file to the next. */
export function StageFiles({ item, files, cwd }: StageFilesProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const isShown = (file: CanvasItem) =>
    isSameCanvasItem({ ...file, history: undefined }, { ...item, history: undefined });
  const strip = useRef<HTMLElement>(null);
  useEffect(() => {
    const active = strip.current?.querySelector(".active");
    active?.scrollIntoView({ block: "nearest", inline: "nearest" });
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another file is the active one
  }, [item.id]);
  if (files.length < 2 || !files.some(isShown)) return null;

  return (
    <div className="canvas-file-strip-bar">
      <nav ref={strip} className="canvas-file-strip" aria-label={t("canvas.files")}>
        {files.map((file) => {
          const { filePath = "", diff = "" } = file;
          const { dir = "", base = pathBaseName(filePath) } = displayPathParts(filePath, cwd) ?? {};
          const isActive = isShown(file);
          return (
            <button
              key={filePath}
              type="button"
              className={isActive ? "canvas-file-tab active" : "canvas-file-tab"}
              aria-current={isActive || undefined}
              data-tooltip={filePath}
              onClick={() => store.canvas.openCanvasEntry(file, "diff")}
            >
              <span dir="ltr">
                <span className="canvas-file-tab-dir">{dir && `${dir.replace(/\/$/, "")}/`}</span>
                {base}
              </span>
              <DiffStats {...parseUnifiedDiff(diff, filePath)} />
            </button>
          );
        })}
      </nav>
    </div>
  );
}
