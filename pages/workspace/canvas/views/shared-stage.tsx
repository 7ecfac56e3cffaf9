import { isRecord } from "@zundra/protocol/values";
import DOMPurify from "dompurify";
import { type CSSProperties, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { useDiagramColours } from "../../content/diagrams/diagram-colours.ts";
import { useTranslation } from "../../store/language.tsx";
import type { SharedPage } from "../../store/share-runtime.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import type { CanvasFrameProps } from "./canvas-frame-props.ts";
import "./canvas-frame.css";

/** An agent's page or drawing, as the viewers of a shared chat see it. */
export function SharedStage(props: CanvasFrameProps) {
  const { store } = useWorkspace();
  const { kind, item, source, reloadKey } = props;
  if (kind === "svg") return <SharedDrawing {...props} />;
  const page = store.api?.shareRuntime?.resolveHtmlFrame?.({
    ...(item && { id: item.id, turnId: item.turnId, filePath: item.filePath }),
    content: source,
  });
  if (!page || "unavailable" in page) return <Unavailable />;
  return <PostedPage key={`${page.assetId} ${reloadKey}`} {...props} page={page} />;
}

function Unavailable() {
  const { t } = useTranslation();
  return <p className="canvas-empty-state">{t("canvas.renderError")}</p>;
}

const stageOf = ({ viewport, autoHeight }: CanvasFrameProps, height: number) => ({
  className: `canvas-sandbox-stage viewport-${viewport}`,
  "data-canvas-state": "ready",
  ...(autoHeight && { style: { height } }),
});

const heights = { first: 320, least: 240, most: 2400 };
/** The page may begin to listen only after it has loaded, in milliseconds. */
const secondTelling = 120;

/** The page comes in answer to a form: what says that one may see it stands in no address. */
function PostedPage({ page, ...props }: CanvasFrameProps & { page: SharedPage }) {
  const { autoHeight, item } = props;
  const { action, assetId, grant } = page;
  const { t } = useTranslation();
  const { ground, text, soft, isDark } = useDiagramColours();
  const theme = isDark ? "dark" : "light";
  const form = useRef<HTMLFormElement>(null);
  const frame = useRef<HTMLIFrameElement>(null);
  const [loads, setLoads] = useState(0);
  const [height, setHeight] = useState(heights.first);

  useEffect(() => {
    if (action && assetId && grant) form.current?.submit();
  }, [action, assetId, grant]);

  useEffect(() => {
    if (loads === 0) return undefined;
    const foundation = { canvas: ground, text, muted: soft };
    const tell = () =>
      frame.current?.contentWindow?.postMessage(
        { type: "zundra:share-theme", theme, foundation },
        "*",
      );
    tell();
    const timer = setTimeout(tell, secondTelling);
    return () => clearTimeout(timer);
  }, [loads, theme, ground, text, soft]);

  const hear = useEffectEvent(({ source, data }: MessageEvent<unknown>) => {
    const isSize = isRecord(data) && data.type === "zundra:share-size";
    if (!isSize || source !== frame.current?.contentWindow || !Number.isFinite(data.height)) return;
    setHeight(Math.min(heights.most, Math.max(heights.least, Math.ceil(Number(data.height)))));
  });
  useEffect(() => {
    const onMessage = (event: MessageEvent) => hear(event);
    addEventListener("message", onMessage);
    return () => removeEventListener("message", onMessage);
  }, []);

  const name = `f${assetId}`;
  return (
    <div {...stageOf(props, height)}>
      <iframe
        ref={frame}
        name={name}
        title={item?.title || t("canvas.preview")}
        sandbox="allow-scripts allow-forms allow-downloads allow-popups"
        referrerPolicy="no-referrer"
        allow="fullscreen"
        onLoad={() => setLoads((count) => count + 1)}
      />
      <form ref={form} method="post" action={action} target={name} hidden>
        <input type="hidden" name="asset" value={assetId} />
        <input type="hidden" name="grant" value={grant} />
        <input type="hidden" name="theme" value={theme} />
        {autoHeight && <input type="hidden" name="inline" value="1" />}
      </form>
    </div>
  );
}

/** What nothing can run in. "" for what is no drawing. */
function cleanDrawing(source: string): string {
  const body = DOMPurify.sanitize(source, {
    USE_PROFILES: { svg: true, svgFilters: true },
    RETURN_DOM: true,
  });
  const drawing = body?.querySelector("svg");
  return drawing ? new XMLSerializer().serializeToString(drawing) : "";
}

function SharedDrawing(props: CanvasFrameProps) {
  const { source, zoom, item } = props;
  const { t } = useTranslation();
  const drawing = useMemo(() => cleanDrawing(source), [source]);
  if (!drawing) return <Unavailable />;
  const scale = Math.min(5, Math.max(0.25, (zoom || 100) / 100));
  const stage = stageOf(props, heights.first);
  return (
    <div {...stage} className={`${stage.className} is-shared-drawing`}>
      <img
        src={`data:image/svg+xml;charset=utf-8,${encodeURIComponent(drawing)}`}
        alt={item?.title || t("canvas.preview")}
        data-zoomed={scale === 1 ? undefined : ""}
        style={{ "--drawing-w": `${Math.round(scale * 100)}%` } as CSSProperties}
      />
    </div>
  );
}
