import { useEffect, useRef, useState } from "react";
import type { ReactNode, RefObject } from "react";
import { isLibraryAddress } from "@zundra/protocol/library-addresses";
import { readCanvasNews } from "../../../sandboxes/canvas-messages.ts";
import type { CanvasNews, CanvasRenderRequest } from "../../../sandboxes/canvas-messages.ts";
import { useDiagramColours } from "../../content/diagrams/diagram-colours.ts";
import { useNearView } from "../../content/near-view.ts";
import { chartSubtitles } from "../../facts/artifacts/artifact-finds.ts";
import { isSlideDeckHtml } from "../../facts/artifacts/slide-decks.ts";
import { lateView } from "../../kit/late-view.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { NetworkNote } from "../network-note.tsx";
import { MadePage } from "./made-page.tsx";
import type { CanvasFrameProps } from "./canvas-frame-props.ts";
import "./canvas-frame.css";

/** Whether a page shows nothing but a chart, which needs no sheet of its own. */
function isChartStage({ kind, source, autoHeight, item }: CanvasFrameProps): boolean {
  if (kind !== "html" || autoHeight || isSlideDeckHtml(source, item?.filePath)) return false;
  const subtitles: readonly (string | undefined)[] = Object.values(chartSubtitles);
  return (
    Boolean(item?.chartType) ||
    (item?.id.startsWith("chart:") ?? false) ||
    subtitles.includes(item?.subtitle) ||
    (/\becharts\b|\bid=["']zundra-chart-spec["']/i.test(source) &&
      /<body\b[^>]*bg-transparent/i.test(source))
  );
}

const SharedStage = lateView(async () => (await import("./shared-stage.tsx")).SharedStage);

/** An agent's page or drawing, where it can reach nothing of the program. */
export function CanvasFrame(props: CanvasFrameProps) {
  const { store } = useWorkspace();
  const { kind, source, reloadKey, autoHeight = false, item } = props;
  /** The page that the user lets reach the network. What an agent makes of it later must ask again. */
  const [allowed, setAllowed] = useState<string>();
  if (store.api?.shareRuntime) return <SharedStage {...props} />;
  const isPage = kind === "html" && !autoHeight;
  const hasNetwork = allowed === source;
  const needsNetwork = isPage && !hasNetwork && leadsOutside(source);
  if (isPage && store.browser.isThere) {
    return (
      <MadePage {...props} className={classOf(props)} hasNetwork={hasNetwork}>
        {needsNetwork && <NetworkNote allow={() => setAllowed(source)} />}
      </MadePage>
    );
  }
  const { openPage } = store.api?.chats ?? {};
  const { chatId, filePath } = item ?? {};
  // With a network a frame of ours could carry away what is typed after a press in it.
  const openOutside =
    openPage &&
    chatId &&
    filePath &&
    (() => void openPage(chatId, filePath).catch(store.notices.notifyError));
  return (
    <Stage
      key={`${reloadKey} ${autoHeight}`}
      {...props}
      note={needsNetwork && <NetworkNote allow={openOutside || undefined} />}
    />
  );
}

interface StageProps extends CanvasFrameProps {
  note: ReactNode;
}

const classOf = (props: CanvasFrameProps) =>
  [
    "canvas-sandbox-stage",
    `viewport-${props.viewport}`,
    ...(isChartStage(props) ? ["is-chart-stage"] : []),
  ].join(" ");

const outsideAddresses = /\b(?:https?|wss?):\/\/[^\s"'<>]*/gi;
/** The names of drawings' and pages' own languages look like addresses. */
const languageNames = /^https?:\/\/www\.w3\.org\//i;

const leadsOutside = (source: string) =>
  [...source.matchAll(outsideAddresses)].some(
    ([address]) => !languageNames.test(address) && !isLibraryAddress(address),
  );

const heights = { first: 320, least: 120, most: 2400 };

function Stage(props: StageProps) {
  const { source, autoHeight = false, note } = props;
  const { t } = useTranslation();
  const place = useRef<HTMLDivElement>(null);
  const frame = useRef<HTMLIFrameElement>(null);
  // Each frame weighs as much as a page, and a conversation may hold many.
  const isNear = useNearView(place) || !autoHeight;
  const [isLoaded, setLoaded] = useState(false);
  const [state, setState] = useState<"pending" | "ready" | "error">("pending");
  const [height, setHeight] = useState(heights.first);
  const [deadLinkIn, setDeadLinkIn] = useState<string>();

  const hear = (news: CanvasNews) => {
    switch (news.type) {
      case "zundra:canvas-result":
        setState(news.status);
        break;
      case "zundra:html-navigate":
        if (props.onNavigate) props.onNavigate(news.href);
        else setDeadLinkIn(source);
        break;
      case "zundra:html-size":
        if (news.height > 0) {
          setHeight(Math.min(heights.most, Math.max(heights.least, Math.ceil(news.height))));
        }
        break;
      case "zundra:chart-state":
        props.onChartTypeChange?.(news.chartType);
        break;
    }
  };
  useRendering(isLoaded ? frame : undefined, props, hear);

  const sandbox = autoHeight ? "allow-scripts" : "allow-scripts allow-forms allow-pointer-lock";
  return (
    <div
      ref={place}
      className={classOf(props)}
      data-canvas-state={state}
      style={autoHeight ? { height } : undefined}
    >
      {note}
      {isNear && (
        <iframe
          ref={frame}
          // What is shown unasked could send away what it holds.
          src="assets/canvas.html?offline"
          title={t("canvas.preview")}
          sandbox={sandbox}
          // Otherwise it takes the keys that are meant for the message.
          allow="focus-without-user-activation 'none'"
          onLoad={() => setLoaded(true)}
          onError={() => setState("error")}
        />
      )}
      {state === "error" && <p className="canvas-note">{t("canvas.renderError")}</p>}
      {deadLinkIn === source && (
        <output className="canvas-note">{t("canvas.linkUnavailable")}</output>
      )}
    </div>
  );
}

/** Changes that follow each other at once are one. */
const renderDelay = 60;

/** Has the frame show what it should, again whenever that changes. */
function useRendering(
  frame: RefObject<HTMLIFrameElement | null> | undefined,
  props: StageProps,
  hear: (news: CanvasNews) => void,
): void {
  const { kind, source, viewport, zoom, fragment = "", autoHeight: inline = false } = props;
  const { ground, text, soft, isDark } = useDiagramColours();
  const newest = useRef(hear);
  useEffect(() => {
    newest.current = hear;
  });
  useEffect(() => {
    const page = frame?.current?.contentWindow;
    if (!page) return undefined;
    const request: CanvasRenderRequest = {
      type: "zundra:canvas-render",
      id: crypto.randomUUID(),
      theme: isDark ? "dark" : "light",
      foundation: { canvas: ground, text, muted: soft },
      kind,
      source,
      viewport,
      zoom,
      fragment,
      inline,
    };
    const onMessage = (event: MessageEvent) => {
      const news = event.source === page ? readCanvasNews(event.data) : undefined;
      if (news?.id === request.id) newest.current(news);
    };
    addEventListener("message", onMessage);
    const timer = setTimeout(() => page.postMessage(request, "*"), renderDelay);
    return () => {
      clearTimeout(timer);
      removeEventListener("message", onMessage);
    };
  }, [frame, kind, source, viewport, zoom, fragment, inline, ground, text, soft, isDark]);
}
