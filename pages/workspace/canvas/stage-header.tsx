import { FileIcon } from "../kit/icons/file-icon.tsx";
import { Icon } from "../kit/icons/icon.tsx";
import { IconButton } from "../kit/icon-button.tsx";
import { useMenuHost } from "../kit/menus/menu-host.tsx";
import type { MenuItem } from "../kit/menus/menu-items.ts";
import { canvasSurfaceFor } from "../layout-rules.ts";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";
import { CopyButton } from "../transcript/copy-button.tsx";
import { RevealButton } from "../transcript/images/image-actions.tsx";
import { revealOrDownloadAction } from "../transcript/reveal.ts";
import type { ArtifactSummary } from "./artifact-groups.ts";
import { artifactItemIcon } from "./artifact-kinds.ts";
import type { CanvasItem } from "./canvas-item.ts";
import { type CanvasViewMode, isSameCanvasItem } from "./canvas-items.ts";
import type { StageSelection } from "./stage.tsx";

interface StageHeaderProps {
  item: CanvasItem;
  mode: CanvasViewMode | undefined;
  modes: readonly CanvasViewMode[];
  summary: ArtifactSummary;
  selection: StageSelection | undefined;
}

export function StageHeader({ item, mode, modes, summary, selection }: StageHeaderProps) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const isStage = canvasSurfaceFor(item.kind) === "stage";
  const { canvasExpanded, selected } = snapshot;
  const chatId = item.chatId ?? selected ?? "";
  const text = mode === "diff" ? (item.diff ?? item.content) : item.content;
  return (
    <header className="canvas-header">
      <div className="canvas-header-title-group">
        <OpenTabs item={item} />
        {isStage && <Switcher item={item} summary={summary} />}
      </div>
      <div className="canvas-header-controls">
        {selection && <QuoteButton item={item} selection={selection} />}
        {modes.length > 1 && <ModeTabs mode={mode} modes={modes} />}
        {isStage && text && (
          <CopyButton
            text={text}
            labelKey={mode === "diff" ? "canvas.copyDiff" : "canvas.copySource"}
          />
        )}
        {item.filePath && (
          <>
            <span className="canvas-wide-actions">
              <RevealButton chatId={chatId} path={item.filePath} />
            </span>
            <MoreButton item={item} chatId={chatId} path={item.filePath} />
          </>
        )}
        {!isStage && store.api?.agentTasks?.sideQuestion && (
          <IconButton
            icon="plus"
            label={t("sideQuestion.new")}
            onClick={store.sideQuestions.startNewSideChat}
          />
        )}
        {isStage && (
          <IconButton
            id="canvasExpandBtn"
            icon="expandPanel"
            label={t(canvasExpanded ? "canvas.restoreSplit" : "canvas.expand")}
            aria-pressed={canvasExpanded}
            onClick={() => store.canvas.setCanvasExpanded(!canvasExpanded)}
          />
        )}
        <IconButton
          id="canvasCloseBtn"
          icon="x"
          label={t(isStage ? "canvas.close" : "sideQuestion.close")}
          onClick={store.canvas.closeCanvas}
        />
      </div>
    </header>
  );
}

/** What is open on this side of the window, and can be come back to. */
function OpenTabs({ item }: { item: CanvasItem }) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const surface = canvasSurfaceFor(item.kind);
  const tabs = snapshot.canvasTabs.filter(({ kind }) => canvasSurfaceFor(kind) === surface);
  const shown = tabs.length > 0 ? tabs : [item];
  return (
    <nav
      className="canvas-open-tabs"
      aria-label={t("canvas.title")}
      data-single-tab={shown.length === 1 || undefined}
    >
      {shown.map((tab) => {
        const isActive = isSameCanvasItem(tab, item);
        return (
          <div
            key={tab.id}
            ref={isActive ? scrollToTab : undefined}
            className={isActive ? "canvas-open-tab active" : "canvas-open-tab"}
          >
            <button
              type="button"
              className="canvas-open-tab-btn"
              aria-current={isActive || undefined}
              data-tooltip={tab.filePath ?? tab.title}
              onClick={() => !isActive && store.canvas.openCanvasEntry(tab)}
            >
              <TabIcon item={tab} />
              <span className="canvas-title-text" dir="auto">
                {tab.title}
              </span>
            </button>
            <IconButton
              icon="x"
              className="canvas-tab-close"
              label={t("canvas.closeTab", { title: tab.title })}
              onClick={() => store.canvas.closeCanvasTab(tab)}
            />
          </div>
        );
      })}
    </nav>
  );
}

/** Only the list itself moves, and nothing around it. */
function scrollToTab(tab: HTMLElement | null): void {
  const list = tab?.parentElement;
  if (!list) return;
  const shown = list.getBoundingClientRect();
  const { left, right } = tab.getBoundingClientRect();
  list.scrollBy({ left: Math.max(0, right - shown.right) + Math.min(0, left - shown.left) });
}

function TabIcon({ item }: { item: CanvasItem }) {
  const { filePath, kind } = item;
  const isFile = filePath && kind !== "directory";
  return isFile ? <FileIcon filePath={filePath} /> : <Icon name={artifactItemIcon(item)} />;
}

/** All that the chat has made. */
function Switcher({ item, summary }: Pick<StageHeaderProps, "item" | "summary">) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu } = useMenuHost();
  const { deliverableGroups, changedFiles } = summary;
  const entries = new Set([...deliverableGroups.map(({ primary }) => primary), ...changedFiles]);
  if (entries.size < 2) return null;

  const rows = [...entries].map((entry): MenuItem => ({
    id: entry.id,
    label: entry.title,
    checked: isSameCanvasItem(entry, item),
    middleTruncate: true,
    ...(entry.filePath ? { filePath: entry.filePath } : { icon: artifactItemIcon(entry) }),
    action: () => store.canvas.openCanvasEntry(entry),
  }));
  return (
    <button
      type="button"
      className="chip-button canvas-switcher-btn"
      aria-haspopup="menu"
      aria-expanded="false"
      aria-label={t("canvas.allArtifacts")}
      data-tooltip={t("canvas.allArtifacts")}
      onClick={(event) => openMenu(event.currentTarget, rows)}
    >
      <span className="canvas-count-pill">{entries.size}</span>
      <Icon name="chevronDown" />
    </button>
  );
}

interface MoreButtonProps {
  item: CanvasItem;
  chatId: string;
  path: string;
}

/** What has no room in a narrow panel. */
function MoreButton({ item, chatId, path }: MoreButtonProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu } = useMenuHost();
  const reveal = store.api?.chats?.reveal;
  const rows = (): MenuItem[] => [
    {
      icon: "quote",
      label: t("canvas.quote"),
      action: () => store.canvas.quoteCanvasToDraft(item),
    },
    ...(reveal
      ? [
          {
            ...revealOrDownloadAction(store.getSnapshot(), chatId, path, "file", t),
            action: () => reveal(chatId, path).catch(store.notices.notifyError),
          },
        ]
      : []),
  ];
  return (
    <IconButton
      id="canvasMenuBtn"
      icon="moreVert"
      label={t("canvas.more")}
      aria-haspopup="menu"
      aria-expanded="false"
      onClick={(event) => openMenu(event.currentTarget, rows(), false, true)}
    />
  );
}

const modeTexts = { preview: "canvas.preview", diff: "canvas.diff", code: "canvas.code" } as const;

function ModeTabs({ mode, modes }: Pick<StageHeaderProps, "mode" | "modes">) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  return (
    <div className="segmented canvas-mode-tabs" role="tablist" aria-label={t("canvas.viewMode")}>
      {modes.map((other) => (
        <button
          key={other}
          type="button"
          role="tab"
          aria-selected={other === mode}
          onClick={() => store.ui.setUi({ canvasViewMode: other })}
        >
          {t(modeTexts[other])}
        </button>
      ))}
    </div>
  );
}

function QuoteButton({ item, selection }: { item: CanvasItem; selection: StageSelection }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { start, end } = selection.range;
  const range = end === undefined ? `${start}` : `${start}–${end}`;
  return (
    <button
      type="button"
      className="button"
      data-tooltip={t("canvas.quoteTooltip")}
      onClick={() =>
        store.canvas.quoteCanvasToDraft({ ...item, lineRange: selection.range }, selection.text)
      }
    >
      {t("canvas.quoteRange", { range })}
    </button>
  );
}
