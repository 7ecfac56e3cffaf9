import { type CSSProperties, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { canvasFileErrorText } from "../facts/errors/error-feedback.ts";
import { useMenuHost } from "../kit/menus/menu-host.tsx";
import { waitsForUser } from "../store/handovers/handovers.ts";
import { useTranslation } from "../store/language.tsx";
import { isSharedAlone } from "../store/share-runtime.ts";
import { useWorkspace, useWorkspaceValue } from "../store/workspace-context.tsx";
import { CanvasBody } from "./canvas-body.tsx";
import { CanvasHeader, type MarkedLines } from "./canvas-header.tsx";
import type { CanvasItem } from "../facts/artifacts/canvas-item.ts";
import { useEscapeFromExpanded } from "./expanded-panel.ts";
import { CanvasFiles } from "./tabs/file-strip.tsx";
import { panelModel, type PanelModel } from "./panel-model.ts";
import { PanelPlace } from "./panel-place.ts";
import { PanelResizer } from "./panel-resizer.tsx";
import { type PanelTools, PanelToolsContext, wholeView } from "./panel-tools.ts";
import { outsideAddress } from "../content/links/served-page.ts";
import { usePanelWidth } from "./panel-width.ts";
import { projectFilesMenu } from "./tabs/switcher-menu.ts";
import "./view-bar.css";
import "./canvas-panel.css";

interface CanvasPanelProps {
  /** All that the chat has made. */
  items: readonly CanvasItem[];
}

/** What was made, beside the conversation. */
export function CanvasPanel({ items }: CanvasPanelProps) {
  const { canvasOpen, canvasItem } = useWorkspace().snapshot;
  return canvasOpen && canvasItem && <OpenPanel items={items} item={canvasItem} />;
}

function OpenPanel({ items, item }: CanvasPanelProps & { item: CanvasItem }) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const cwd = useWorkspaceValue(({ chat }) => chat?.cwd ?? undefined);
  const { canvasTabs: tabs, canvasViewMode: viewMode, selected, projectPreviews } = snapshot;
  const model = useMemo(
    () => panelModel({ item, items, tabs, viewMode, selected, cwd, previews: projectPreviews }),
    [item, items, tabs, viewMode, selected, cwd, projectPreviews],
  );
  const width = usePanelWidth(item);
  const panel = useRef<HTMLElement>(null);
  const [place] = useState(() => new PanelPlace());
  const setExpanded = useCallback(
    (isExpanded: boolean) => {
      const { setCanvasExpanded } = store.canvas;
      if (panel.current) {
        place.keep(panel.current, isExpanded, () => setCanvasExpanded(isExpanded));
      }
    },
    [store, place],
  );
  const restore = useCallback(() => setExpanded(false), [setExpanded]);
  useEscapeFromExpanded(panel, restore);
  useEffect(() => store.canvas.markCanvasViewed(item), [store, item]);
  const { tools, marked } = usePanelState(model);

  const { kind } = item;
  const isAsked = kind === "web" && waitsForUser(snapshot, store.browser.browserTabIdFor(item));
  const titles = { "side-question": "sideQuestion.title", schedule: "schedule.title" } as const;
  const label = kind === "side-question" || kind === "schedule" ? titles[kind] : "canvas.title";
  return (
    <div
      className="canvas-panel-slot"
      data-surface={model.surface}
      style={{ "--stage-w": `${width}px` } as CSSProperties}
    >
      <aside
        ref={panel}
        className={model.surface === "drawer" ? "canvas-panel is-side-panel" : "canvas-panel"}
        data-panel-kind={kind}
        data-handover={isAsked || undefined}
        data-tooltip-boundary=""
        aria-label={t(label)}
      >
        {!snapshot.canvasExpanded && !isSharedAlone(store) && (
          <PanelResizer width={width} surface={model.surface} kind={kind} />
        )}
        <PanelToolsContext value={tools}>
          {kind !== "schedule" && (
            <>
              <CanvasHeader model={model} marked={marked} setExpanded={setExpanded} />
              {model.strip && <CanvasFiles model={model} strip={model.strip} />}
            </>
          )}
          <CanvasBody model={model} />
        </PanelToolsContext>
      </aside>
    </div>
  );
}

/** What the user does to the view. Another item begins anew. */
function usePanelState(model: PanelModel): { tools: PanelTools; marked: MarkedLines | undefined } {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu } = useMenuHost();
  const { item } = model;
  const shown = `${item.id} ${item.lineRange?.start}-${item.lineRange?.end}`;
  const [state, setState] = useState({ shown, view: wholeView, marked: undefined as Marks });
  const { view, marked } =
    state.shown === shown ? state : { view: wholeView, marked: undefined as Marks };
  const [reloadKey, setReloadKey] = useState(0);

  const openExternally = store.api?.app?.openExternal;
  const tools = useMemo<PanelTools>(
    () => ({
      view,
      setView: (next) => setState({ shown, view: next, marked }),
      selectLines: (range, text = "") =>
        setState({ shown, view, marked: range && { range, text } }),
      reloadKey,
      reload: () => setReloadKey((key) => key + 1),
      openExternally:
        openExternally &&
        ((address) =>
          void outsideAddress(store, item, address)
            .then(openExternally)
            .catch((error: unknown) =>
              store.notices.setNotice(canvasFileErrorText(error, t), true),
            )),
      openProjectFiles: (anchor) =>
        openMenu(anchor, () => projectFilesMenu(model.group, { store, t, model }), true),
    }),
    [view, marked, shown, reloadKey, openExternally, store, t, openMenu, model, item],
  );
  return { tools, marked };
}

type Marks = MarkedLines | undefined;
