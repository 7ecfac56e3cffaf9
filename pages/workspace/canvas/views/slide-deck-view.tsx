import type { OfficeSlide, OfficeTable } from "@zundra/gateway/office-preview/office-preview";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { isRightToLeft } from "../../kit/direction.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { turnTabs } from "../../kit/turn-tabs.ts";
import { useTranslation } from "../../store/language.tsx";
import type { CanvasBodyProps } from "../canvas-body-props.ts";
import { useOverflow } from "../tabs/overflow.ts";
import { bringToMiddle, useSidewaysWheel } from "../tabs/sideways.ts";
import { MarkdownPaper } from "./markdown-paper.tsx";
import { readBullets } from "./slide-bullets.ts";
import "./slides.css";

const twoDigits = (number: number) => String(number).padStart(2, "0");

/** What stands on the slides of a presentation, one at a time. */
export function SlideDeckView({ item }: CanvasBodyProps) {
  const { t } = useTranslation();
  const slides = (item.slides ?? []) as readonly OfficeSlide[];
  const { content = "" } = item;
  // The same file may be read again.
  const [chosen, setChosen] = useState({ content, index: 0 });
  const stage = useRef<HTMLDivElement>(null);
  const index = chosen.content === content ? chosen.index : 0;
  const slide = slides[index];
  if (!slide) return <MarkdownPaper content={content} chatId={item.chatId ?? ""} />;

  const show = (next: number) => {
    setChosen({ content, index: Math.max(0, Math.min(slides.length - 1, next)) });
    stage.current?.scrollTo({ top: 0 });
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const way = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!way || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    show(index + (isRightToLeft(event.currentTarget) ? -way : way));
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- arrow keys change the slide
    <div
      className="canvas-slide-deck"
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a fieldset is for what one fills in
      role="group"
      aria-label={item.title}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- arrow keys change the slide
      tabIndex={0}
      onKeyDown={onKeyDown}
    >
      <div className="canvas-view-bar">
        <output className="canvas-slide-counter">
          {t("canvas.slideCounter", { current: index + 1, total: slides.length })}
        </output>
        {slides.length > 1 && (
          <div className="canvas-bar-group">
            <IconButton
              icon="chevronLeft"
              label={t("canvas.prevSlide")}
              disabled={index === 0}
              onClick={() => show(index - 1)}
            />
            <IconButton
              icon="chevronRight"
              label={t("canvas.nextSlide")}
              disabled={index === slides.length - 1}
              onClick={() => show(index + 1)}
            />
          </div>
        )}
      </div>
      {slides.length > 1 && <Rail slides={slides} index={index} show={show} />}
      <div ref={stage} className="canvas-slide-stage">
        <SlideCard slide={slide} index={index} count={slides.length} />
        {slide.notes && (
          <section className="canvas-slide-notes" aria-label={t("canvas.speakerNotes")}>
            <h3>{t("canvas.speakerNotes")}</h3>
            {slide.notes.split("\n").map((line, place) => (
              // oxlint-disable-next-line react/no-array-index-key -- lines have no other name
              <p key={place} dir="auto">
                {line}
              </p>
            ))}
          </section>
        )}
      </div>
    </div>
  );
}

interface RailProps {
  slides: readonly OfficeSlide[];
  index: number;
  show: (index: number) => void;
}

function Rail({ slides, index, show }: RailProps) {
  const { t } = useTranslation();
  const rail = useRef<HTMLDivElement>(null);
  const overflow = useOverflow(rail, slides.length);
  useSidewaysWheel(rail);
  useEffect(() => {
    bringToMiddle(rail.current, "[aria-selected=true]");
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another slide is the shown one
  }, [index]);
  return (
    <div
      ref={rail}
      className="canvas-slide-rail"
      role="tablist"
      aria-label={t("sidebar.slides")}
      data-overflow-left={overflow.left || undefined}
      data-overflow-right={overflow.right || undefined}
    >
      {slides.map((slide, place) => (
        <button
          key={slide.index}
          type="button"
          role="tab"
          aria-selected={place === index}
          tabIndex={place === index ? 0 : -1}
          className="canvas-slide-thumb"
          onKeyDown={turnTabs}
          onClick={() => show(place)}
        >
          <span>{twoDigits(place + 1)}</span>
          <span dir="auto">{slide.title}</span>
        </button>
      ))}
    </div>
  );
}

interface SlideCardProps {
  slide: OfficeSlide;
  index: number;
  count: number;
}

const mostCoverPoints = 3;

function SlideCard({ slide, index, count }: SlideCardProps) {
  const { t } = useTranslation();
  const { title, subtitle, bullets, tables = [] } = slide;
  const { metrics, points } = readBullets(bullets);
  const isCover = index === 0 && tables.length === 0 && bullets.length <= mostCoverPoints;
  return (
    <article className="canvas-slide" data-layout={isCover ? "cover" : "standard"}>
      <span
        className="canvas-slide-progress"
        style={{ width: `${((index + 1) / count) * 100}%` }}
      />
      <div className="canvas-slide-meta">
        <span>{t("canvas.kind.pptx")}</span>
        <span dir="ltr">{`${twoDigits(index + 1)} / ${twoDigits(count)}`}</span>
      </div>
      <h2 dir="auto">{title}</h2>
      {subtitle && (
        <p className="canvas-slide-subtitle" dir="auto">
          {subtitle}
        </p>
      )}
      {metrics.length > 0 && (
        <div className="canvas-slide-metrics">
          {metrics.map(({ label, value, detail }, place) => (
            // oxlint-disable-next-line react/no-array-index-key -- figures have no other name
            <div key={place} dir="auto">
              <span>{label}</span>
              <strong>{value}</strong>
              {detail && <span>{detail}</span>}
            </div>
          ))}
        </div>
      )}
      {points.length > 0 && (
        <ol className="canvas-slide-points">
          {points.map(({ heading, body }, place) => (
            // oxlint-disable-next-line react/no-array-index-key -- points have no other name
            <li key={place} dir="auto">
              {!isCover && <span>{twoDigits(place + 1)}</span>}
              <p>
                {heading && <strong>{heading}</strong>} {body}
              </p>
            </li>
          ))}
        </ol>
      )}
      {tables.map((table, place) => (
        // oxlint-disable-next-line react/no-array-index-key -- tables have no other name
        <SlideTable key={place} table={table} />
      ))}
    </article>
  );
}

function SlideTable({ table: { headers, rows } }: { table: OfficeTable }) {
  return (
    <div className="canvas-slide-table">
      <table>
        <thead>
          <tr>
            {headers.map((header, column) => (
              // oxlint-disable-next-line react/no-array-index-key -- columns have no other name
              <th key={column} dir="auto">
                {header}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, place) => (
            // oxlint-disable-next-line react/no-array-index-key -- rows have no other name
            <tr key={place}>
              {headers.map((_header, column) => (
                // oxlint-disable-next-line react/no-array-index-key -- columns have no other name
                <td key={column} dir="auto">
                  {row[column] ?? ""}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
