import { Icon } from "../kit/icons/icon.tsx";
import { IconButton } from "../kit/icon-button.tsx";
import { SelectButton } from "../kit/select-button.tsx";
import { documentLanguage } from "../store/page/language-preference.ts";
import { useTranslation } from "../store/language.tsx";
import { DayToggles } from "./day-toggles.tsx";
import { type Cadence, cadences, formatScheduleTime } from "../facts/schedules/schedule-form.ts";
import { ScheduleTimeField } from "./time-field.tsx";
import type { ScheduleFormState } from "./use-schedule-form.ts";

const choices = { once: [1, 5, 15, 30, 60], interval: [15, 30, 60, 360] };

/** What to do and when, in one line. */
export function QuickLine({ state }: { state: ScheduleFormState }) {
  const { t } = useTranslation();
  const { form, change, expand, submit, canSubmit, isSaving, parse, nextRunAt, error } = state;
  const next = formatScheduleTime(nextRunAt, documentLanguage());
  return (
    <>
      <form
        className="schedule-quick"
        aria-label={t("schedule.new")}
        onSubmit={(event) => {
          event.preventDefault();
          void submit();
        }}
      >
        <textarea
          rows={1}
          data-autofocus
          aria-label={t("schedule.instructions")}
          placeholder={t("schedule.inputPlaceholder")}
          value={form.prompt}
          disabled={isSaving}
          onChange={(event) => change({ prompt: event.target.value })}
          onKeyDown={(event) => {
            if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
            event.preventDefault();
            void submit();
          }}
        />
        {!parse && form.cadence === "weekly" && (
          <DayToggles days={form.days} disabled={isSaving} onChange={(days) => change({ days })} />
        )}
        <footer>
          {parse ? (
            <button
              type="button"
              className="chip-button"
              data-tooltip={t("schedule.fromText")}
              disabled={isSaving}
              onClick={() => expand()}
            >
              <Icon name="clock" />
              <span>{parse.scheduleText}</span>
              <Icon name="chevronDown" />
            </button>
          ) : (
            <QuickTiming state={state} />
          )}
          <span className="schedule-space" />
          <IconButton
            icon="sliders"
            label={t("schedule.moreOptions")}
            disabled={isSaving}
            onClick={() => expand()}
          />
          <button
            type="submit"
            className={`button${canSubmit || isSaving ? " primary" : ""}`}
            aria-label={isSaving ? undefined : t("schedule.add")}
            disabled={!canSubmit}
          >
            {isSaving && <span className="spinner" />}
            {t(isSaving ? "schedule.preparing" : "schedule.quickCreate")}
          </button>
        </footer>
      </form>
      {next && <p className="schedule-note">{t("schedule.nextTime", { time: next })}</p>}
      {state.isRequestMissing && (
        <p className="schedule-note">{t("schedule.missingInstruction")}</p>
      )}
      {state.isInvalid && (
        <p className="schedule-note" role="alert">
          {t("schedule.invalidTiming")}
        </p>
      )}
      {error && (
        <p className="schedule-note" role="alert">
          {error}
        </p>
      )}
    </>
  );
}

/** Until something is chosen, the time is asked for, never assumed. */
function QuickTiming({ state }: { state: ScheduleFormState }) {
  const { t } = useTranslation();
  const { form, change, expand, isSaving } = state;
  const { cadence, time, cron } = form;
  const label = (name: Cadence, key: string) =>
    t(name === "interval" ? "schedule.intervalShort" : key);
  const isDaily = cadence === "daily" || cadence === "weekdays" || cadence === "weekly";
  return (
    <>
      <SelectButton
        label={t("schedule.cadenceLabel")}
        value={cadence}
        placeholder={t("schedule.onceTiming")}
        disabled={isSaving}
        options={cadences
          .filter(([name]) => name !== "cron" || cadence === "cron")
          .map(([value, key]) => ({ value, label: label(value, key) }))}
        onChange={(value) => change({ cadence: value as Cadence })}
      />
      {isDaily && (
        <ScheduleTimeField
          label={t("schedule.timeLabel")}
          value={time}
          disabled={isSaving}
          onChange={(next) => change({ time: next })}
        />
      )}
      {(cadence === "once" || cadence === "interval") && (
        <MinutesSelect state={state} cadence={cadence} />
      )}
      {cadence === "cron" && (
        <button type="button" className="chip-button" disabled={isSaving} onClick={() => expand()}>
          <span>{cron}</span>
        </button>
      )}
    </>
  );
}

function MinutesSelect({
  state,
  cadence,
}: {
  state: ScheduleFormState;
  cadence: "once" | "interval";
}) {
  const { t } = useTranslation();
  const { form, change, expand, isSaving } = state;
  const isOnce = cadence === "once";
  const isDate = isOnce && form.onceMode === "date";
  const minutes = isOnce ? form.delay : form.interval;
  const offered = choices[cadence].map(String);
  const all = offered.includes(minutes) || isDate ? offered : [...offered, minutes];
  const key = isOnce ? "schedule.delayMinutes" : "schedule.intervalMinutes";
  const options = [
    ...all.map((value) => ({ value, label: t(key, { count: value }) })),
    ...(isDate
      ? [{ value: "chosen", label: formatScheduleTime(form.date, documentLanguage()) }]
      : []),
    ...(isOnce ? [{ value: "date", label: `${t("schedule.onDate")}…` }] : []),
    { value: "custom", label: t("schedule.customTime") },
  ];
  const choose = (value: string) => {
    if (value === "date") expand({ onceMode: "date" });
    else if (value === "custom") expand(isOnce ? { onceMode: "delay" } : {});
    else change(isOnce ? { delay: value, onceMode: "delay" } : { interval: value });
  };
  return (
    <SelectButton
      label={t(isOnce ? "schedule.onceTiming" : "schedule.cadenceInterval")}
      value={isDate ? "chosen" : minutes}
      options={options}
      disabled={isSaving}
      onChange={choose}
    />
  );
}
