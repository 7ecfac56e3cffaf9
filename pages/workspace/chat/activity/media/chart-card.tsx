import { isRecord } from "@zundra/protocol/values";
import { useEffect, useId, useState } from "react";
import { CanvasFrame } from "../../../canvas/views/canvas-frame.tsx";
import { injectChartViewType } from "../../../canvas/views/chart-view-type.ts";
import { ArtifactOpenButton } from "../../../content/artifact-open-button.tsx";
import { cacheLifetime, fileCacheKey } from "../../../facts/caches/chat-view-caches.ts";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { chatViewCachesOf } from "../../../store/chat-view-resources.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { recordsIn } from "./media-result.ts";
import type { Fields } from "./media-result.ts";
import "./chart-card.css";

interface ChartPage {
  html: string;
  hasFailed: boolean;
}

/** The page of a chart: as the tool gave it, or from the file in which it was saved. */
function useChartPage(chatId: string, inline: string, path: string): ChartPage {
  const { store } = useWorkspace();
  const caches = chatViewCachesOf(store);
  const key = fileCacheKey(store, chatId, path);
  const [loaded, setLoaded] = useState<{ key: string; html: string }>();
  const isWanted = inline === "" && path !== "";

  useEffect(() => {
    if (!isWanted) return undefined;
    let isCurrent = true;
    const load = async () => {
      const file = await store.api?.chats?.readFile?.(chatId, path);
      const { previewContent, content }: Fields = isRecord(file) ? file : {};
      const html = firstText([previewContent, content]);
      if (!html) throw new Error("Empty chart preview.");
      return html;
    };
    const settle = (html: string) => {
      if (isCurrent && caches.active) setLoaded({ key, html });
    };
    caches.documents.read(key, load, cacheLifetime).then(settle, () => settle(""));
    return () => {
      isCurrent = false;
    };
  }, [store, caches, key, chatId, path, isWanted]);

  if (!isWanted) return { html: inline, hasFailed: false };
  const own = loaded?.key === key ? loaded.html : caches.documents.peek(key);
  return { html: own ?? "", hasFailed: own === "" };
}

interface InteractiveChartCardProps {
  payload: Fields;
  chatId: string;
  toolItemId?: string | undefined;
}

/** A chart that an agent drew, as one can use it. */
export function InteractiveChartCard(props: InteractiveChartCardProps) {
  const { payload, chatId, toolItemId } = props;
  const { t } = useTranslation();
  const { canvas } = useWorkspace().store;
  const ownId = useId();
  const [chosenType, setChosenType] = useState<string>();
  const spec: Fields = [payload.spec, payload.chartSpec].find(isRecord) ?? payload;
  const title = firstText([spec.title]) || "Interactive Data Visualization";
  const path = firstText([payload.htmlPath]);
  const { html, hasFailed } = useChartPage(chatId, firstText([payload.html]), path);
  const chartType = chosenType ?? firstText([spec.chartType]);

  // A page that an agent wrote itself says what it is.
  const isSeamless = html !== "" && !html.includes('id="zundra-chart-spec"');
  const open = () => {
    const content = injectChartViewType(html, chosenType);
    const known = { title, ...(chartType && { chartType }), ...(content && { content }) };
    if (path) {
      void canvas.openCanvasFile(chatId, path, { ...known, viewMode: "preview" });
      return;
    }
    const id = `chart:${chatId}:${toolItemId ?? ownId}`;
    canvas.openCanvas({ id, kind: "html", language: "html", chatId, ...known }, "preview");
  };
  return (
    <article className="chart-card" aria-label={title} data-chart-type={chartType || undefined}>
      <header>
        {!isSeamless && <p>{title}</p>}
        {(path || html) && <ArtifactOpenButton label={t("canvas.openInCanvas")} onClick={open} />}
      </header>
      {html ? (
        <CanvasFrame
          kind="html"
          source={html}
          viewport="desktop"
          zoom={100}
          reloadKey={0}
          autoHeight
          onChartTypeChange={setChosenType}
        />
      ) : hasFailed ? (
        <p role="alert">{t("canvas.renderError")}</p>
      ) : (
        <ChartFigures spec={spec} />
      )}
    </article>
  );
}

const text = (value: unknown) => (typeof value === "number" ? String(value) : firstText([value]));

/** What a chart is about, while it is being fetched. */
function ChartFigures({ spec }: { spec: Fields }) {
  const subtitle = firstText([spec.subtitle]);
  return (
    <>
      {subtitle && <p>{subtitle}</p>}
      <dl className="chart-figures">
        {recordsIn(spec.kpis).map(({ label, value, delta }, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- figures have no other name
          <div key={index}>
            <dt>{text(label)}</dt>
            <dd>
              {text(value)} <small>{text(delta)}</small>
            </dd>
          </div>
        ))}
      </dl>
    </>
  );
}
