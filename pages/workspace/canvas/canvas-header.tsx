import { settings } from "@zundra/protocol/settings";
import { CopyButton } from "../content/copy-button.tsx";
import { DiagramCopyButtons } from "../content/diagrams/diagram-copy-buttons.tsx";
import { CopyImageButton } from "../content/images/copy-image-button.tsx";
import { largestZoom, nextLarger, nextSmaller, zoomed } from "../content/images/lightbox-zoom.ts";
import type { CanvasItem } from "../facts/artifacts/canvas-item.ts";
import type { LineRange } from "../facts/paths/tool-paths.ts";
import { IconButton } from "../kit/icon-button.tsx";
import { Icon } from "../kit/icons/icon.tsx";
import { useMenuHost } from "../kit/menus/menu-host.tsx";
import { turnTabs } from "../kit/turn-tabs.ts";
import { useTranslation } from "../store/language.tsx";
import { isSharedAlone } from "../store/share-runtime.ts";
import { useWorkspace } from "../store/workspace-context.tsx";
import { CanvasActions } from "./canvas-action-buttons.tsx";
import { isTextWhole } from "./canvas-download.ts";
import type { PanelModel } from "./panel-model.ts";
import { usePanelTools, wholeView } from "./panel-tools.ts";
import { OpenTabs } from "./tabs/open-tabs.tsx";
import { canvasSwitcherMenu } from "./tabs/switcher-menu.ts";

/** Lines of the shown item that the user has marked. */
export interface MarkedLines {
  range: LineRange;
  text: string;
}

interface CanvasHeaderProps {
  model: PanelModel;
  marked: MarkedLines | undefined;
  setExpanded: (isExpanded: boolean) => void;
}

export function CanvasHeader({ model, marked, setExpanded }: CanvasHeaderProps) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { item, surface, modes } = model;
  const isSideChat = item.kind === "side-question";
  const isExpanded = snapshot.canvasExpanded;
  const isAlone = isSharedAlone(store);
  return (
    <header className="canvas-header">
      <div className="canvas-header-title-group">
        <OpenTabs model={model} />
        {model.isWebsite && store.browser.isThere && (
          <IconButton
            icon="plus"
            className="canvas-new-tab"
            label={t("browser.newTab")}
            onClick={() => store.browser.openBrowserTab(settings.web.startPage)}
          />
        )}
        <Switcher model={model} />
      </div>
      <div className="canvas-header-controls">
        {marked && <QuoteButton item={item} marked={marked} />}
        {modes.length > 1 && <ModeTabs model={model} />}
        <ZoomBar model={model} />
        <CopyControl model={model} />
        <CanvasActions model={model} />
        {isSideChat && snapshot.sideQuestion && !snapshot.sideQuestion.running && (
          <IconButton
            icon="message"
            label={t("sideQuestion.sendToChat")}
            onClick={store.sideQuestions.promoteSideQuestionToChat}
          />
        )}
        {isSideChat && store.api?.agentTasks?.sideQuestion && (
          <IconButton
            id="sideChatNewBtn"
            icon="plus"
            label={t("sideQuestion.new")}
            onClick={store.sideQuestions.startNewSideChat}
          />
        )}
        {surface === "stage" && !isAlone && (
          <IconButton
            id="canvasExpandBtn"
            icon={isExpanded ? "restorePanel" : "expandPanel"}
            label={t(isExpanded ? "canvas.restoreSplit" : "canvas.expand")}
            data-tooltip={t(isExpanded ? "canvas.restoreSplitHint" : "canvas.expand")}
            onClick={() => setExpanded(!isExpanded)}
          />
        )}
        {!isAlone && (
          <IconButton
            id="canvasCloseBtn"
            icon="x"
            label={t(isSideChat ? "sideQuestion.close" : "canvas.close")}
            onClick={store.canvas.closeCanvas}
          />
        )}
      </div>
    </header>
  );
}

/** Leads to all that the chat has made. */
function Switcher({ model }: { model: PanelModel }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu } = useMenuHost();
  const { item, listed, changedFiles, count, isWebsite } = model;
  const isSideChat = item.kind === "side-question";
  const isOffered = isSideChat ? listed.length > 1 : listed.length + changedFiles.length > 0;
  if (!isOffered) return null;
  const label = t(isSideChat ? "canvas.group.sideChats" : "canvas.allArtifacts");
  return (
    <button
      type="button"
      className="chip-button canvas-switcher-btn"
      aria-haspopup="menu"
      aria-expanded="false"
      aria-label={label}
      data-tooltip={label}
      onClick={(event) =>
        openMenu(event.currentTarget, () => canvasSwitcherMenu({ store, t, model }), true)
      }
    >
      {!isWebsite && count > 1 && <span className="canvas-count-pill">{count}</span>}
      <Icon name="chevronDown" />
    </button>
  );
}

function ModeTabs({ model }: { model: PanelModel }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { item, modes, mode } = model;
  const labels = {
    preview: item.kind === "mermaid" ? "turn.diagram" : "canvas.preview",
    diff: "canvas.diff",
    code: "canvas.code",
  } as const;
  return (
    <div className="segmented canvas-mode-tabs" role="tablist" aria-label={t("canvas.viewMode")}>
      {modes.map((other) => (
        <button
          key={other}
          type="button"
          role="tab"
          aria-selected={other === mode}
          tabIndex={other === mode ? 0 : -1}
          onKeyDown={turnTabs}
          onClick={() => {
            const isUnread = other === "code" && item.filePath && !item.content && !item.loading;
            if (isUnread) store.canvas.openCanvasEntry(item, "code");
            else store.ui.setUi({ canvasViewMode: other });
          }}
        >
          {t(labels[other])}
        </button>
      ))}
    </div>
  );
}

const zoomedKinds: readonly string[] = ["svg", "image", "mermaid"];
/** In percent. A picture at 100 fits its place. */
export const smallestZoom = 25;

function ZoomBar({ model: { item, mode } }: { model: PanelModel }) {
  const { t } = useTranslation();
  const { view, setView } = usePanelTools();
  if (mode !== "preview" || !zoomedKinds.includes(item.kind)) return null;
  const zoomTo = (zoom: number) => setView(zoomed(view, zoom, smallestZoom));
  const fit = () => setView(wholeView);
  const isWhole = view.zoom === 100 && view.x === 0 && view.y === 0;
  return (
    // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a fieldset is for what one fills in
    <div className="canvas-zoom-bar" role="group" aria-label={t("canvas.zoomReset")}>
      <IconButton
        icon="minus"
        label={t("canvas.zoomOut")}
        disabled={view.zoom <= smallestZoom}
        onClick={() => zoomTo(nextSmaller(view.zoom, smallestZoom))}
      />
      <button
        type="button"
        className="chip-button"
        data-tooltip={t("canvas.zoomReset")}
        onClick={fit}
      >
        {`${Math.round(view.zoom)}%`}
      </button>
      <IconButton
        icon="plus"
        label={t("canvas.zoomIn")}
        disabled={view.zoom >= largestZoom}
        onClick={() => zoomTo(nextLarger(view.zoom))}
      />
      {item.kind !== "svg" && (
        <IconButton icon="expand" label={t("canvas.zoomFit")} disabled={isWhole} onClick={fit} />
      )}
    </div>
  );
}

/** Of what was read only in part, nothing is copied: it would pass for the whole. */
function CopyControl({ model: { item, mode } }: { model: PanelModel }) {
  const { kind, content = "", diff } = item;
  if (kind === "image") {
    return (
      <CopyImageButton
        chatId={item.chatId ?? ""}
        getAddress={() => addressOfImage(item)}
        className="copy-diagram-image-btn"
      />
    );
  }
  if (kind === "mermaid") return content && <DiagramCopyButtons source={content} />;
  const isDiff = mode === "diff" && diff !== undefined;
  const text = isDiff ? diff : isTextWhole(item) ? content : "";
  if (!text) return null;
  const isSource = mode === "code" || kind === "html" || kind === "svg";
  const isCode = kind === "code" || kind === "diff";
  const labelKey = isDiff
    ? "canvas.copyDiff"
    : isCode
      ? "turn.copyCode"
      : isSource
        ? "canvas.copySource"
        : "common.copy";
  return <CopyButton text={text} labelKey={labelKey} />;
}

function addressOfImage({ dataUrl, filePath, content }: CanvasItem): string {
  const shown = document.querySelector<HTMLImageElement>(".canvas-image-zoom-wrap img");
  return shown?.src || dataUrl || filePath || content || "";
}

function QuoteButton({ item, marked }: { item: CanvasItem; marked: MarkedLines }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { start, end } = marked.range;
  const range = end === undefined ? `${start}` : `${start}–${end}`;
  return (
    <button
      type="button"
      className="button"
      data-tooltip={t("canvas.quoteTooltip")}
      onClick={() =>
        store.canvas.quoteCanvasToDraft({ ...item, lineRange: marked.range }, marked.text)
      }
    >
      {t("canvas.quoteRange", { range })}
    </button>
  );
}
