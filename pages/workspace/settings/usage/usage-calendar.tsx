import type { UsageCalendarDay, UsageSummary } from "@zundra/protocol/records/usage";
import { type CSSProperties, type KeyboardEvent, useId, useRef, useState } from "react";
import { ScrollGroup } from "../../content/scroll-group.tsx";
import { isRightToLeft } from "../../kit/direction.ts";
import { useTranslation } from "../../store/language.tsx";
import {
  dayLabel,
  formatMonth,
  formatUsageDate,
  isActive,
  reportedTokensText,
  usageCountText,
} from "./usage-text.ts";

interface UsageCalendarProps {
  data: UsageSummary;
  year: number;
  /** The newest first. */
  knownYears: readonly number[];
  onChangeYear: (year: number) => void;
}

const levels = [0, 1, 2, 3, 4];
const mostYears = 4;

/** A year of days, as dark as they were busy. */
export function UsageCalendar({ data, year, knownYears, onChangeYear }: UsageCalendarProps) {
  const { t } = useTranslation();
  const titleId = useId();
  const [selected, select] = useState<string>();
  const day = data.calendar.find(({ date }) => date === selected);
  return (
    <section className="usage-calendar" aria-labelledby={titleId}>
      <header className="settings-group-header">
        <div className="usage-calendar-title">
          <h3 id={titleId}>{t("ui.38da1505ca83")}</h3>
          <p className="settings-note">
            {[
              `${usageCountText(data.totals.activeDays, "day")} ·`,
              usageCountText(data.currentStreak, "day"),
              t("ui.7679d4dbddc1"),
              usageCountText(data.longestStreak, "day"),
              t("ui.8f4375ec65c2"),
            ].join(" ")}
          </p>
        </div>
        {knownYears.length > 1 ? (
          // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- buttons are no set of fields
          <div className="segmented" role="group" aria-label={t("ui.89f6832560de")}>
            {knownYears.slice(0, mostYears).map((known) => (
              <button
                key={known}
                type="button"
                aria-pressed={known === year}
                onClick={() => onChangeYear(known)}
              >
                {known}
              </button>
            ))}
          </div>
        ) : (
          <span className="badge">{year}</span>
        )}
      </header>
      <YearOfDays data={data} selected={day?.date} select={select} />
      <footer className="usage-calendar-footer">
        <p aria-live="polite">
          <DayDetail day={day} hasActivity={data.totals.activeDays > 0} />
        </p>
        {/* oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- it is drawn here */}
        <div className="usage-legend" role="img" aria-label={t("ui.a9a67f7866c7")}>
          {t("ui.ae5239ec63f2")}
          {levels.map((level) => (
            <i key={level} className={`usage-day level-${level}`} />
          ))}
          {t("canvas.more")}
        </div>
      </footer>
    </section>
  );
}

interface YearOfDaysProps {
  data: UsageSummary;
  selected: string | undefined;
  select: (date: string | undefined) => void;
}

function YearOfDays({ data: { calendar, range }, selected, select }: YearOfDaysProps) {
  const { t } = useTranslation();
  const days = useRef<HTMLDivElement>(null);
  const today = new Intl.DateTimeFormat("sv-SE", { timeZone: range.timeZone }).format();
  const blanks = new Date(`${range.from}T00:00:00Z`).getUTCDay();
  const reachable = [selected, today].find((date) => calendar.some((day) => day.date === date));
  const inTabOrder = reachable ?? calendar[0]?.date;

  const move = (event: KeyboardEvent, index: number) => {
    const isMirrored = isRightToLeft(event.currentTarget);
    const target = targetOfKey(event.key, index, (blanks + index) % 7, isMirrored);
    if (target === undefined) return;
    event.preventDefault();
    const next = Math.max(0, Math.min(target, calendar.length - 1));
    select(calendar[next]?.date);
    days.current?.querySelectorAll("button")[next]?.focus({ preventScroll: true });
  };

  return (
    <ScrollGroup className="usage-scroll" label={t("ui.c1a5a1fa29c1")}>
      <div
        className="usage-year"
        style={{ "--usage-weeks": Math.ceil((blanks + calendar.length) / 7) } as CSSProperties}
      >
        <div className="usage-months" aria-hidden="true">
          {calendar.map(
            ({ date }, index) =>
              date.endsWith("-01") && (
                <span key={date} style={{ gridColumn: Math.floor((blanks + index) / 7) + 1 }}>
                  {formatMonth(date)}
                </span>
              ),
          )}
        </div>
        <div className="usage-weekdays" aria-hidden="true">
          <span>{t("schedule.dayMon")}</span>
          <span>{t("schedule.dayWed")}</span>
          <span>{t("schedule.dayFri")}</span>
        </div>
        {/* oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- buttons are no set of fields */}
        <div ref={days} className="usage-days" role="group" aria-label={t("ui.726ce589324f")}>
          {Array.from({ length: blanks }, (_, index) => (
            <span key={index} />
          ))}
          {calendar.map((day, index) => (
            <button
              key={day.date}
              type="button"
              className={[
                `usage-day level-${day.level}`,
                day.date > today && "future",
                day.date === selected && "selected",
              ]
                .filter(Boolean)
                .join(" ")}
              aria-label={dayLabel(day)}
              data-tooltip={dayLabel(day)}
              aria-pressed={day.date === selected}
              tabIndex={day.date === inTabOrder ? 0 : -1}
              onClick={() => select(day.date === selected ? undefined : day.date)}
              onKeyDown={(event) => move(event, index)}
            />
          ))}
        </div>
      </div>
    </ScrollGroup>
  );
}

/** Weeks are columns, which begin with Sunday. */
function targetOfKey(
  key: string,
  index: number,
  weekday: number,
  isMirrored: boolean,
): number | undefined {
  const week = isMirrored ? -7 : 7;
  const targets: Readonly<Record<string, number>> = {
    ArrowLeft: index - week,
    ArrowRight: index + week,
    ArrowUp: index - 1,
    ArrowDown: index + 1,
    Home: index - weekday,
    End: index + 6 - weekday,
  };
  return Object.hasOwn(targets, key) ? targets[key] : undefined;
}

function DayDetail({
  day,
  hasActivity,
}: {
  day: UsageCalendarDay | undefined;
  hasActivity: boolean;
}) {
  const { t } = useTranslation();
  if (!day) {
    return (
      <>
        <strong>{t("ui.2b76803bf084")}</strong>
        {t(hasActivity ? "usage.selectDay" : "usage.emptyYear")}
      </>
    );
  }
  const counts = [
    usageCountText(day.turns, "turn"),
    ...(day.requests > 0 ? [usageCountText(day.requests, "call")] : []),
    reportedTokensText(day),
  ];
  const isPartial = day.unknownTokenEvents > 0 && day.totalTokens !== null;
  return (
    <>
      <strong>{formatUsageDate(day.date)}</strong>
      {isActive(day)
        ? counts.join(" · ") + (isPartial ? t("ui.001edf39acd5") : "")
        : t("ui.779806c2d55e")}
    </>
  );
}
