import { useEffect, useId, useRef } from "react";
import { FileIcon } from "../../kit/icons/file-icon.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { IconButton } from "../../kit/icon-button.tsx";
import { useSourceTitle } from "../../kit/sources/web-source.tsx";
import { turnTabs } from "../../kit/turn-tabs.ts";
import { shortenUuidName } from "../../facts/paths/tool-paths.ts";
import { pathInList } from "../../facts/paths/workspace-paths.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import type { ArtifactGroup } from "../../facts/artifacts/artifact-groups.ts";
import { artifactItemIcon } from "../../facts/artifacts/artifact-kinds.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { isSameCanvasItem } from "../../facts/artifacts/canvas-items.ts";
import { withVisibleMarks } from "../../facts/visible-marks.ts";
import { fileName, placeTooltip } from "./item-names.ts";
import type { PanelModel } from "../panel-model.ts";
import { projectDisplayTitle } from "../project/project-title.ts";
import { bringToMiddle, useSidewaysWheel } from "./sideways.ts";
import { isUnseen } from "./switcher-menu.ts";
import { CanvasTabIcon } from "../web/canvas-tab-icon.tsx";
import { TabSound } from "../web/tab-sound.tsx";

/** What is open on this side of the window. */
export function OpenTabs({ model }: { model: PanelModel }) {
  const { snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { item, tabs } = model;
  const listId = useId();
  const list = useRef<HTMLDivElement>(null);
  useSidewaysWheel(list);
  useEffect(() => {
    const { current } = list;
    if (!current) return undefined;
    // The list gets its width only when the buttons beside it have theirs.
    const observer = new ResizeObserver(() => bringToMiddle(current, ".active"));
    observer.observe(current);
    return () => observer.disconnect();
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another tab is the shown one
  }, [item.id, tabs.length]);
  return (
    <div
      ref={list}
      className="canvas-open-tabs"
      data-tabs=""
      data-single-tab={tabs.length === 1 || undefined}
    >
      {/* A list of tabs may hold nothing else, and beside each tab stands the button that closes it. */}
      <div
        role="tablist"
        aria-label={t("canvas.title")}
        aria-owns={tabs.map((_tab, place) => `${listId}-${place}`).join(" ")}
      />
      {tabs.map((tab, place) => (
        <CanvasOpenTab
          key={tab.id}
          id={`${listId}-${place}`}
          tab={tab}
          model={model}
          isActive={isSameCanvasItem(tab, item, snapshot.projectPreviews)}
        />
      ))}
    </div>
  );
}

interface CanvasOpenTabProps {
  id: string;
  tab: CanvasItem;
  model: PanelModel;
  isActive: boolean;
}

function CanvasOpenTab({ id, tab, model, isActive }: CanvasOpenTabProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const isNew = useWorkspaceValue((snapshot) => !isActive && isUnseen(tab, snapshot, model.cwd));
  const owner = projectOf(tab, model);
  const name = tabName(tab, owner, isActive ? model : undefined);
  const { title } = useSourceTitle(tab.title, tab.url ?? "", model.ownerChat);
  const label = tab.kind === "web" && tab.url ? title : name;
  const close = () => store.canvas.closeCanvasTab(tab);
  return (
    <div
      className={isActive ? "canvas-open-tab active" : "canvas-open-tab"}
      data-active-open-tab={isActive || undefined}
      // When it is closed, its neighbour has the focus.
      data-row={tab.id}
    >
      <button
        type="button"
        id={id}
        role="tab"
        aria-selected={isActive}
        tabIndex={isActive ? 0 : -1}
        className="canvas-open-tab-btn"
        data-tooltip={tab.url ?? owner?.primary.projectRoot ?? placeTooltip(tab)}
        onClick={() => !isActive && store.canvas.openCanvasEntry(tab)}
        onAuxClick={(event) => event.button === 1 && close()}
        onKeyDown={(event) => {
          if (event.key === "Delete") close();
          else turnTabs(event);
        }}
      >
        <TabIcon tab={tab} isProject={owner !== undefined} />
        <span className="canvas-title-text" dir="auto">
          {withVisibleMarks(label)}
        </span>
        <TabMarks tab={tab} isOnly={model.tabs.length === 1} />
        {isNew && (
          <span
            className="menu-status-dot unseen"
            // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- no picture, but read as one thing
            role="img"
            aria-label={t("artifact.updatedUnseen")}
          />
        )}
      </button>
      <TabSound tab={tab} />
      <IconButton
        icon="x"
        className="canvas-tab-close"
        tabIndex={isActive ? 0 : -1}
        label={t("canvas.closeTab", { title: label })}
        data-tooltip={t("canvas.closeTabShort")}
        onClick={close}
      />
    </div>
  );
}

/** What of a file the tab shows, where that isn't the whole of today. */
function TabMarks({ tab, isOnly }: { tab: CanvasItem; isOnly: boolean }) {
  const { t } = useTranslation();
  const { history, lineRange, kind } = tab;
  const snapshotKey = history === "read" ? "artifact.readSnapshot" : "artifact.changeSnapshot";
  const end = lineRange?.end;
  return (
    <>
      {history && isOnly && <span className="canvas-tab-note">{t(snapshotKey)}</span>}
      {lineRange && kind !== "image" && (
        <span className="canvas-tab-note">
          {`L${lineRange.start}${end === undefined ? "" : `–${end}`}`}
        </span>
      )}
    </>
  );
}

/** The project to which a file belongs, unless it is shown as it was. */
function projectOf(tab: CanvasItem, { groups }: PanelModel): ArtifactGroup | undefined {
  if (tab.history) return undefined;
  return groups.find(({ primary, files }) => {
    const { kind, projectRoot = "" } = primary;
    if (kind !== "project") return false;
    const isIt = tab.projectRoot !== undefined && pathInList([projectRoot], tab.projectRoot);
    return isIt || (tab.kind === "html" && files.some((file) => isSameCanvasItem(file, tab)));
  });
}

function tabName(
  tab: CanvasItem,
  owner: ArtifactGroup | undefined,
  shownIn: PanelModel | undefined,
): string {
  const { kind, title, subtitle, filePath } = tab;
  if (owner) return projectDisplayTitle(owner.primary, owner.files);
  if (kind === "image") return shortenUuidName(title);
  const isAmongFiles = (shownIn?.strip?.files.length ?? 0) > 1;
  return isAmongFiles && subtitle && filePath && kind !== "html"
    ? fileName(tab, shownIn?.cwd).name
    : title;
}

function TabIcon({ tab, isProject }: { tab: CanvasItem; isProject: boolean }) {
  const { kind, filePath, subtitle, title, isSlideDeck, sideQuestionId = "" } = tab;
  const isRunning = useWorkspaceValue(
    ({ sideQuestions }) => sideQuestions[sideQuestionId]?.running === true,
  );
  if (isProject) return <Icon name="window" />;
  if (isRunning) return <span className="spinner" />;
  if (kind === "web") return <CanvasTabIcon tab={tab} />;
  if (["project", "side-question", "schedule", "directory"].includes(kind)) {
    return <Icon name={artifactItemIcon(tab)} />;
  }
  return <FileIcon filePath={filePath ?? subtitle ?? title} kind={isSlideDeck ? "slides" : kind} />;
}
