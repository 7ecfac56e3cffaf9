import type { EventArguments } from "@zundra/protocol/page-api/types";
import { type ReactNode, useEffect, useEffectEvent, useMemo, useState } from "react";
import { useSyncExternalStore } from "react";
import { useDiagramColours } from "../../content/diagrams/diagram-colours.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { WebStage } from "../web/canvas-web-tab.tsx";
import { FindBar } from "../web/find-bar.tsx";
import { madeDocument } from "./made-document.ts";
import "./canvas-frame.css";

interface MadePageProps {
  source: string;
  /** Another one shows the page anew. */
  reloadKey: number;
  fragment?: string | undefined;
  item?: CanvasItem | undefined;
  hasNetwork: boolean;
  /** A link to another file was pressed. */
  onNavigate?: ((href: string) => void) | undefined;
  className: string;
  /** Stands above the page. */
  children: ReactNode;
}

/**
 * An agent's page as a page of the web. In a frame of ours it could take the keys that are meant for the message, and
 * ask in the program's name.
 */
export function MadePage(props: MadePageProps) {
  const { item, className, children } = props;
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { browser } = store;
  const [attempt, setAttempt] = useState(0);
  /** How often the user has asked for words since the bar was closed. */
  const [searches, setSearches] = useState(0);
  const { id, isOpen } = useMadePage(props, attempt);
  const tab = useSyncExternalStore(browser.subscribe, () => browser.tabOf(id));

  const onShortcut = useEffectEvent(
    ({ id: from, action }: EventArguments<"browser:shortcut">[0]) => {
      if (from !== id) return;
      const { canvas, getSnapshot } = store;
      if (action === "find") setSearches(searches + 1);
      else if (action === "expand") canvas.setCanvasExpanded(!getSnapshot().canvasExpanded);
      else if (action === "close-tab" && item) canvas.closeCanvasTab(item);
    },
  );
  const onFileLink = useEffectEvent(
    ({ id: from, href }: EventArguments<"browser:file-link">[0]) => {
      if (from === id) props.onNavigate?.(href);
    },
  );
  useEffect(() => {
    const { onShortcut: hearShortcut, onFileLink: hearLink } = store.api?.browser ?? {};
    const ends = [hearShortcut?.(onShortcut), hearLink?.(onFileLink)];
    return () => ends.forEach((end) => end?.());
  }, [store]);

  const state = tab?.error || tab?.scriptFailed ? "error" : tab?.hasDocument ? "ready" : "pending";
  return (
    <div className={className} data-canvas-state={state}>
      {children}
      {tab && searches > 0 && (
        <FindBar
          tab={tab}
          searches={searches}
          close={() => {
            setSearches(0);
            browser.command(id, "focus");
          }}
        />
      )}
      {tab && (
        <WebStage key={id} tab={tab} isOpen={isOpen} openAgain={() => setAttempt(attempt + 1)} />
      )}
      {tab?.scriptFailed && <p className="canvas-note">{t("canvas.renderError")}</p>}
    </div>
  );
}

/** In milliseconds. */
const readTime = 60;

/** Whatever changes in it makes it another page, which the last one can tell nothing. */
function useMadePage(props: MadePageProps, attempt: number): { id: string; isOpen: boolean } {
  const { source, reloadKey, fragment = "", item, hasNetwork } = props;
  const { browser } = useWorkspace().store;
  const { t } = useTranslation();
  const { ground, text, soft, isDark } = useDiagramColours();
  const name = item?.filePath?.split(/[\\/]/).at(-1) || t("canvas.preview");
  const page = useMemo(
    () => ({
      id: `made:${reloadKey}:${attempt}:${crypto.randomUUID()}`,
      theme: isDark ? ("dark" as const) : ("light" as const),
      foundation: { canvas: ground, text, muted: soft },
      source,
      fragment,
      inline: false,
      hasNetwork,
    }),
    [reloadKey, attempt, isDark, ground, text, soft, source, fragment, hasNetwork],
  );
  const [opened, setOpened] = useState<string>();
  // What is known of a file is shown while it is read, and mostly stays for a moment only.
  const delay = useEffectEvent(() => (item?.loading ? readTime : 0));
  useEffect(() => {
    const { id } = page;
    let isWanted = true;
    const open = async () => {
      const html = await madeDocument(page);
      if (!isWanted) return;
      const isThere = await browser.openMadePage(id, { name, html, hasNetwork: page.hasNetwork });
      if (isWanted && isThere) setOpened(id);
    };
    const timer = setTimeout(() => void open(), delay());
    return () => {
      isWanted = false;
      clearTimeout(timer);
      browser.closePage(id);
    };
  }, [browser, page, name]);
  return { id: page.id, isOpen: opened === page.id };
}
