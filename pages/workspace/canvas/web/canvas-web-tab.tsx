import type { BrowserTabState } from "@zundra/protocol/records/browser";
import {
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { usePanelTools } from "../panel-tools.ts";
import { FindBar } from "./find-bar.tsx";
import { ViewPlace } from "./view-place.ts";
import { WebBar } from "./web-bar.tsx";
import "../view-bar.css";
import "./web-view.css";
import "./web-tab.css";

interface CanvasWebTabProps {
  item: CanvasItem;
  /** Opens the address elsewhere, in place of the usual way. */
  onOpenExternally?: ((address: string) => void) | undefined;
  /** The page has a bar of its own, and lives on while another tab is shown. */
  hasBar?: boolean;
}

const addressOf = ({ url, subtitle = "" }: CanvasItem) =>
  url ?? (/^https?:\/\//i.test(subtitle) ? subtitle : "");

/** A page of the web as a browser shows it. It lives in the main process, and is seen through its stage. */
export function CanvasWebTab({ item, onOpenExternally, hasBar = true }: CanvasWebTabProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { browser } = store;
  const id = browser.browserTabIdFor(item);
  const address = addressOf(item);
  const tools = usePanelTools();
  const openExternally = onOpenExternally ?? tools.openExternally;
  const isOpen = useOpenPage(id, item, hasBar);
  const known = useSyncExternalStore(browser.subscribe, () => browser.tabOf(id));
  const [width, setWidth] = useState(0);
  /** How often the user has asked for words since the bar was closed. */
  const [searches, setSearches] = useState(0);
  if (!known) return null;

  const tab = known.title ? known : { ...known, title: item.title };
  return (
    <>
      {hasBar && (
        <WebBar
          key={id}
          item={item}
          tab={tab}
          stageWidth={width}
          isFinding={searches > 0}
          setFinding={(isFinding) => setSearches((count) => (isFinding ? count + 1 : 0))}
        />
      )}
      {hasBar && searches > 0 && (
        <FindBar
          tab={tab}
          searches={searches}
          close={() => {
            setSearches(0);
            browser.command(id, "focus");
          }}
        />
      )}
      <WebStage
        key={`stage ${id}`}
        tab={tab}
        isOpen={isOpen}
        onWidth={setWidth}
        openAgain={() => void browser.openPage(id, tab.url)}
        openExternally={openExternally && (() => openExternally(tab.url || address))}
      >
        <output className="canvas-empty-state">
          <span className="spinner" />
          {t("browser.opening")}
        </output>
      </WebStage>
    </>
  );
}

/** Whether the main process has the page by now. */
function useOpenPage(id: string, item: CanvasItem, keepsPage: boolean): boolean {
  const { browser } = useWorkspace().store;
  const address = addressOf(item);
  const [opened, setOpened] = useState<string>();
  const open = useEffectEvent((own: string) => browser.openPage(id, item.navigatedUrl ?? own));
  useEffect(() => {
    let isCurrent = true;
    void open(address).then((isThere) => isCurrent && isThere && setOpened(id));
    return () => {
      isCurrent = false;
      if (!keepsPage) browser.closePage(id);
    };
  }, [browser, id, address, keepsPage]);

  // Whoever asks for the page once more gets it as it is now, or the way back to it.
  const { refreshToken } = item;
  const shownToken = useRef(refreshToken);
  const showAgain = useEffectEvent(() => {
    const tab = browser.tabOf(id);
    if (opened !== id || !tab) return;
    const isElsewhere = address && !tab.error && !isSameAddress(tab.url, address);
    if (isElsewhere) browser.command(id, "navigate", address);
    else browser.command(id, "reload");
  });
  useEffect(() => {
    if (shownToken.current === refreshToken) return;
    shownToken.current = refreshToken;
    showAgain();
  }, [refreshToken]);
  return opened === id;
}

const isSameAddress = (one: string, other: string) =>
  URL.canParse(one) && URL.canParse(other) && new URL(one).href === new URL(other).href;

const ignore = () => {};

interface WebStageProps {
  tab: BrowserTabState;
  isOpen: boolean;
  /** After it couldn't be opened. */
  openAgain: () => void;
  onWidth?: (width: number) => void;
  openExternally?: (() => void) | undefined;
  /** Stands there until there is something to see of the page. */
  children?: ReactNode;
}

/** Where a page of the web is seen that lives in the main process. */
export function WebStage(props: WebStageProps) {
  const { tab, isOpen, openAgain, onWidth = ignore, openExternally, children } = props;
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const stage = useRef<HTMLElement>(null);
  const still = useRef<HTMLImageElement>(null);
  const place = useRef<ViewPlace>(undefined);
  const { id, error, loading, hasDocument } = tab;
  const { api } = store;
  useEffect(() => {
    if (!isOpen || !api?.browser || !stage.current || !still.current) return undefined;
    const own = new ViewPlace({
      api: api.browser,
      tabId: id,
      stage: stage.current,
      still: still.current,
      onWidth,
    });
    place.current = own;
    return () => own.stop();
  }, [api, id, isOpen, onWidth]);
  useEffect(() => place.current?.setSeen(isOpen && !error), [isOpen, error]);
  return (
    <section
      ref={stage}
      className="canvas-browser-stage"
      data-browser-id={id}
      data-state={error ? "failed" : loading ? "loading" : "ready"}
      aria-label={t("browser.page")}
    >
      <img ref={still} className="canvas-browser-still" alt="" hidden />
      {error && (
        <div className="canvas-empty-state" role="alert">
          <Icon name="globe" />
          <strong>{t("canvas.webUnavailable")}</strong>
          <p>{error}</p>
          <div className="canvas-empty-actions">
            <button
              type="button"
              className="button primary"
              onClick={() => (isOpen ? store.browser.command(id, "reload") : openAgain())}
            >
              {t("browser.reload")}
            </button>
            {openExternally && (
              <button type="button" className="button" onClick={openExternally}>
                {t("canvas.openBrowser")}
              </button>
            )}
          </div>
        </div>
      )}
      {!error && !hasDocument && children}
    </section>
  );
}
