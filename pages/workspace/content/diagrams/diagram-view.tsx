import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { CSSProperties, ReactNode } from "react";
import { useTranslation } from "../../store/language.tsx";
import { useNearView } from "../near-view.ts";
import { useDiagram } from "./diagram-cache.ts";
import type { DiagramPreview } from "./diagram-cache.ts";
import { useDiagramColours } from "./diagram-colours.ts";
import { drawDiagram } from "./diagram-renderer.ts";
import "./diagram-view.css";

interface DiagramViewProps {
  source: string;
  /** Shows `fallback` in place of the diagram. */
  showSource?: boolean | undefined;
  /** What stands there when it can't be drawn. */
  fallback?: ReactNode;
  /** More of the source is arriving: what can't be drawn yet is no mistake. */
  isGrowing?: boolean | undefined;
  /** Called when it has got its height. */
  onLoad?: (() => void) | undefined;
  onClick?: (() => void) | undefined;
  /** In percent of its own size; without it, the diagram fits its place. */
  zoom?: number | undefined;
}

/** A diagram that changes is drawn anew when it has been still for so long, in milliseconds. */
const settling = 180;

type State = "pending" | "ready" | "updating" | "stale" | "error";

const notices: Readonly<Partial<Record<State, string>>> = {
  pending: "turn.diagramRendering",
  updating: "turn.diagramUpdating",
  stale: "turn.diagramStale",
  error: "turn.diagramIncomplete",
};

/** A diagram from its text. It is drawn in a page of its own and shown as a picture. */
export function DiagramView(props: DiagramViewProps) {
  const { source, showSource, fallback, isGrowing = false, onLoad, onClick, zoom } = props;
  const { t } = useTranslation();
  const colours = useDiagramColours();
  const preview = useDiagram(source, colours);
  const [last, setLast] = useState<DiagramPreview>();
  const [failed, setFailed] = useState<string>();
  const place = useRef<HTMLDivElement>(null);
  const isNear = useNearView(place);

  if (preview && preview !== last) setLast(preview);
  const shown = preview ?? last;
  const isFailed = failed === source && !isGrowing;
  const state: State = preview
    ? "ready"
    : isFailed
      ? shown
        ? "stale"
        : "error"
      : shown
        ? "updating"
        : "pending";

  const isFirst = useRef(true);
  const isWanted = isNear && !preview && !showSource;
  useEffect(() => {
    if (!isWanted) return undefined;
    let cancel = () => {};
    const begin = () => {
      cancel = drawDiagram(source, colours, (isDrawn) => setFailed(isDrawn ? undefined : source));
    };
    const timer = setTimeout(begin, isFirst.current ? 0 : settling);
    isFirst.current = false;
    return () => {
      clearTimeout(timer);
      cancel();
    };
  }, [isWanted, source, colours]);

  const height = shown?.height;
  useLayoutEffect(() => {
    if (height !== undefined) onLoad?.();
  }, [height, onLoad]);

  const isCode = showSource || state === "error";
  const notice = isGrowing && state !== "pending" ? undefined : notices[state];
  return (
    <div ref={place} className="mermaid-diagram" data-diagram-state={state}>
      {isCode ? fallback : shown && <Picture {...{ preview: shown, onClick, zoom }} />}
      {!showSource && notice && <p className="diagram-notice">{t(notice)}</p>}
    </div>
  );
}

interface PictureProps {
  preview: DiagramPreview;
  onClick: (() => void) | undefined;
  zoom: number | undefined;
}

function Picture({ preview: { dataUrl, width, height, words }, onClick, zoom }: PictureProps) {
  const { t } = useTranslation();
  const scale = (zoom ?? 100) / 100;
  const picture = (
    <img
      src={dataUrl}
      width={Math.round(width * scale)}
      height={Math.round(height * scale)}
      alt={`${t("turn.diagram")}: ${words}`}
      draggable={false}
    />
  );
  if (!onClick) return picture;
  return (
    <button
      type="button"
      className="diagram-open"
      style={{ "--own-width": `${width}px` } as CSSProperties}
      onClick={onClick}
    >
      {picture}
    </button>
  );
}
