import { type MouseEvent, type PointerEvent, type RefObject, useEffect, useRef } from "react";
import { FileIcon } from "../../kit/icons/file-icon.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { IconButton } from "../../kit/icon-button.tsx";
import { turnTabs } from "../../kit/turn-tabs.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import { parseUnifiedDiff } from "../../facts/changes/unified-diff.ts";
import { DiffStats } from "../../content/code/diff-view.tsx";
import { artifactItemIcon } from "../../facts/artifacts/artifact-kinds.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { fileName, placeTooltip } from "./item-names.ts";
import { useOverflow } from "./overflow.ts";
import { type FileStrip, isSameArtifact, type PanelModel } from "../panel-model.ts";
import { bringToMiddle, useSidewaysWheel } from "./sideways.ts";
import { isUnseen } from "./switcher-menu.ts";

const arrowWay = 200;
const dragThreshold = 4;

interface CanvasFilesProps {
  model: PanelModel;
  strip: FileStrip;
}

/** Leads from one file to the next. */
export function CanvasFiles({ model, strip }: CanvasFilesProps) {
  const { t } = useTranslation();
  const row = useRef<HTMLDivElement>(null);
  const { item, group } = model;
  const overflow = useOverflow(row, strip.files.length);
  const drag = useDrag(row);
  useSidewaysWheel(row);
  useEffect(() => {
    bringToMiddle(row.current, ".active");
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another file is the shown one
  }, [item.id, group.primary.id, strip.files.length]);
  const scroll = (way: number) => row.current?.scrollBy({ left: way, behavior: "smooth" });
  const arrows = [
    { side: "left", icon: "chevronLeft", way: -arrowWay, isShown: overflow.left },
    { side: "right", icon: "chevronRight", way: arrowWay, isShown: overflow.right },
  ] as const;
  return (
    <div
      className="canvas-file-strip-bar"
      data-overflow-left={overflow.left || undefined}
      data-overflow-right={overflow.right || undefined}
    >
      <div
        ref={row}
        className="canvas-file-strip"
        role="tablist"
        aria-label={t("canvas.files")}
        {...drag}
      >
        {strip.files.map((file) => (
          <CanvasFileTab key={file.id} file={file} model={model} strip={strip} />
        ))}
      </div>
      {arrows.map(
        ({ side, icon, way, isShown }) =>
          isShown && (
            <IconButton
              key={side}
              icon={icon}
              tabIndex={-1}
              className={`canvas-file-strip-arrow is-${side}`}
              label={t(side === "left" ? "canvas.scrollFilesLeft" : "canvas.scrollFilesRight")}
              onClick={() => scroll(way)}
            />
          ),
      )}
    </div>
  );
}

function CanvasFileTab({ file, model, strip }: CanvasFilesProps & { file: CanvasItem }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const isNew = useWorkspaceValue((snapshot) => isUnseen(file, snapshot, model.cwd));
  const { kind, title, filePath = "", diff = "" } = file;
  const projectRoot = strip.isChanges ? undefined : model.group.primary.projectRoot;
  const { name, folder, path } = fileName(file, projectRoot ?? model.cwd);
  const isActive = isSameArtifact(file, model.item);
  const mode = strip.isChanges ? (diff ? "diff" : "code") : undefined;
  return (
    <button
      type="button"
      role="tab"
      aria-selected={isActive}
      tabIndex={isActive ? 0 : -1}
      className={isActive ? "canvas-file-tab active" : "canvas-file-tab"}
      data-active-tab={isActive || undefined}
      data-tooltip={title === name ? placeTooltip(file) : `${title} (${path || name})`}
      onKeyDown={turnTabs}
      onClick={() => store.canvas.openCanvasEntry(file, mode)}
    >
      {kind === "web" || kind === "project" ? (
        <Icon name={artifactItemIcon(file)} />
      ) : (
        <FileIcon filePath={filePath || title} kind={kind} />
      )}
      <span dir="ltr">
        {folder && <span className="canvas-file-tab-dir">{`${folder}/`}</span>}
        {name}
      </span>
      {isNew && (
        <span
          className="menu-status-dot unseen"
          // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- no picture, but read as one thing
          role="img"
          aria-label={t("artifact.updatedUnseen")}
        />
      )}
      <DiffStats {...parseUnifiedDiff(diff, filePath)} />
    </button>
  );
}

/** The row can be drawn to the side. The click at the end of that chooses nothing. */
function useDrag(row: RefObject<HTMLElement | null>) {
  const drag = useRef<{ x: number; from: number; moved: boolean }>(undefined);
  const end = () => {
    if (!drag.current?.moved) drag.current = undefined;
  };
  return {
    onPointerDown: ({ button, clientX }: PointerEvent) => {
      const { current } = row;
      const isLong = current !== null && current.scrollWidth > current.clientWidth;
      drag.current =
        button === 0 && isLong ? { x: clientX, from: current.scrollLeft, moved: false } : undefined;
    },
    onPointerMove: ({ buttons, clientX }: PointerEvent) => {
      const { current } = drag;
      if (!current || buttons === 0 || !row.current) return;
      const way = clientX - current.x;
      current.moved ||= Math.abs(way) > dragThreshold;
      if (current.moved) row.current.scrollTo({ left: current.from - way });
    },
    onPointerUp: end,
    onPointerCancel: () => {
      drag.current = undefined;
    },
    onClickCapture: (event: MouseEvent) => {
      if (drag.current?.moved) event.stopPropagation();
      drag.current = undefined;
    },
  };
}
