import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useId,
  useRef,
  useState,
} from "react";
import { type Cadence, cadences, formatScheduleTime } from "../facts/schedules/schedule-form.ts";
import { promptOriginalNote } from "../facts/schedules/schedule-rows.ts";
import { SelectButton } from "../kit/select-button.tsx";
import { useTranslation } from "../store/language.tsx";
import { documentLanguage } from "../store/page/language-preference.ts";
import { useWorkspace } from "../store/workspace-context.tsx";
import { DayToggles } from "./day-toggles.tsx";
import { ScheduleTimeField } from "./time-field.tsx";
import type { ScheduleFormState } from "./use-schedule-form.ts";

/** The whole form, with every way to say when, and the prompt that the runs will send. */
export function ScheduleEditor({ state }: { state: ScheduleFormState }) {
  const { t } = useTranslation();
  // Tasks in the cloud run at their time, whether or not the program does.
  const isInCloud = useWorkspace().store.api?.cloudDevices !== undefined;
  const { task, submit, cancel, canSubmit, isSaving, nextRunAt, error } = state;
  const date = useRef<HTMLInputElement>(null);
  const next = formatScheduleTime(nextRunAt, documentLanguage());
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
  const onKeyDown = (event: KeyboardEvent) => {
    const isOurs = event.key === "Escape" && !event.defaultPrevented;
    if (!isOurs || isSaving || event.nativeEvent.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    cancel();
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape leaves it, wherever one is
    <form
      className="schedule-form"
      aria-label={t(task ? "schedule.editSchedule" : "schedule.new")}
      onKeyDown={onKeyDown}
      onSubmit={(event) => {
        event.preventDefault();
        void submit(date.current ? { date: date.current.value } : {});
      }}
    >
      <RequestFields state={state} />
      <TimingFields state={state} date={date} />
      <PromptReview state={state} />
      {next && <p className="schedule-note">{t("schedule.nextTime", { time: next })}</p>}
      {(error || state.isInvalid) && (
        <p className="schedule-note" role="alert">
          {error || t("schedule.invalidTiming")}
        </p>
      )}
      <p className="schedule-note">
        {isInCloud ? timeZone : t("schedule.editorTimeNote", { zone: timeZone })}
      </p>
      <footer>
        <button type="button" className="button" disabled={isSaving} onClick={cancel}>
          {t(task ? "common.cancel" : "schedule.back")}
        </button>
        <button type="submit" className="button primary" disabled={!canSubmit}>
          {isSaving && <span className="spinner" />}
          {t(task ? "common.save" : "schedule.add")}
        </button>
      </footer>
    </form>
  );
}

interface PartProps {
  state: ScheduleFormState;
}

function Field({
  label,
  action,
  children,
}: {
  label: string;
  action?: ReactNode;
  children: ReactNode;
}) {
  return (
    <div className="form-field">
      <div className="form-label">
        <span>{label}</span>
        {action}
      </div>
      {children}
    </div>
  );
}

function RequestFields({ state }: PartProps) {
  const { t } = useTranslation();
  const { form, change, isSaving } = state;
  const [isNamed, setIsNamed] = useState(form.title !== "");
  const request = useRef<HTMLTextAreaElement>(null);
  const name = useRef<HTMLInputElement>(null);
  useEffect(() => {
    const field = request.current;
    field?.focus({ preventScroll: true });
    field?.setSelectionRange(field.value.length, field.value.length);
  }, []);
  const addName = (
    <button
      type="button"
      disabled={isSaving}
      onClick={() => {
        setIsNamed(true);
        requestAnimationFrame(() => name.current?.focus());
      }}
    >
      {t("schedule.addName")}
    </button>
  );
  return (
    <>
      <Field label={t("schedule.taskRequest")} action={!isNamed && addName}>
        <textarea
          ref={request}
          className="input"
          rows={3}
          aria-label={t("schedule.taskRequest")}
          placeholder={t("schedule.inputPlaceholder")}
          value={form.prompt}
          disabled={isSaving}
          onChange={(event) => change({ prompt: event.target.value })}
        />
      </Field>
      {isNamed && (
        <Field label={t("schedule.taskName")}>
          <input
            ref={name}
            className="input"
            aria-label={t("schedule.taskName")}
            placeholder={t("schedule.optional")}
            maxLength={60}
            value={form.title}
            disabled={isSaving}
            onChange={(event) => change({ title: event.target.value })}
          />
        </Field>
      )}
    </>
  );
}

function TimingFields({ state, date }: PartProps & { date: RefObject<HTMLInputElement | null> }) {
  const { t } = useTranslation();
  const { form, change, isSaving: disabled } = state;
  const { cadence, time, days, cron, interval } = form;
  const hint = useId();
  const isDaily = cadence === "daily" || cadence === "weekdays" || cadence === "weekly";
  return (
    <Field label={t("schedule.cadenceLabel")}>
      <div className={isDaily ? "form-pair" : undefined}>
        <SelectButton
          className="select-field"
          label={t("schedule.cadenceLabel")}
          value={cadence}
          placeholder={t("schedule.onceTiming")}
          disabled={disabled}
          options={cadences.map(([value, key]) => ({ value, label: t(key) }))}
          onChange={(value) => change({ cadence: value as Cadence })}
        />
        {isDaily && (
          <ScheduleTimeField
            className="select-field"
            label={t("schedule.timeLabel")}
            value={time}
            disabled={disabled}
            onChange={(next) => change({ time: next })}
          />
        )}
      </div>
      {cadence === "weekly" && (
        <DayToggles days={days} disabled={disabled} onChange={(next) => change({ days: next })} />
      )}
      {cadence === "once" && <OnceFields state={state} date={date} />}
      {cadence === "interval" && (
        <MinutesField
          label={t("schedule.every")}
          least={10 / 60}
          value={interval}
          disabled={disabled}
          onChange={(next) => change({ interval: next })}
        />
      )}
      {cadence === "cron" && (
        <>
          <input
            className="input"
            aria-label={t("schedule.cadenceCron")}
            aria-describedby={hint}
            placeholder={t("schedule.cronPlaceholder")}
            value={cron}
            disabled={disabled}
            onChange={(event) => change({ cron: event.target.value })}
          />
          <p id={hint} className="schedule-note">
            {t("schedule.cronHint")}
          </p>
        </>
      )}
    </Field>
  );
}

function OnceFields({ state, date }: PartProps & { date: RefObject<HTMLInputElement | null> }) {
  const { t } = useTranslation();
  const { form, change, isSaving: disabled } = state;
  const modes = [
    ["delay", "schedule.afterDelay"],
    ["date", "schedule.onDate"],
  ] as const;
  return (
    <>
      <fieldset className="segmented" aria-label={t("schedule.onceTiming")}>
        {modes.map(([mode, key]) => (
          <button
            key={mode}
            type="button"
            aria-pressed={form.onceMode === mode}
            disabled={disabled}
            onClick={() => change({ onceMode: mode })}
          >
            {t(key)}
          </button>
        ))}
      </fieldset>
      {form.onceMode === "delay" ? (
        <MinutesField
          label={t("schedule.in")}
          least={5 / 60}
          value={form.delay}
          disabled={disabled}
          onChange={(delay) => change({ delay })}
        />
      ) : (
        <input
          ref={date}
          type="datetime-local"
          className="input"
          aria-label={t("schedule.onDate")}
          value={form.date}
          disabled={disabled}
          onChange={(event) => change({ date: event.target.value })}
        />
      )}
    </>
  );
}

interface MinutesFieldProps {
  /** What stands before the number. */
  label: string;
  least: number;
  value: string;
  disabled: boolean;
  onChange: (value: string) => void;
}

function MinutesField({ label, least, value, disabled, onChange }: MinutesFieldProps) {
  const { t } = useTranslation();
  return (
    <label className="form-line">
      <span>{label}</span>
      <input
        type="number"
        className="input"
        min={least}
        step="any"
        value={value}
        disabled={disabled}
        onChange={(event) => onChange(event.target.value)}
      />
      <span>{t("schedule.minutes")}</span>
    </label>
  );
}

/** What the agent will read at each run: written by a model, or in the user's own words. */
function PromptReview({ state }: PartProps) {
  const { t } = useTranslation();
  const { task, form, preview, previewPrompt, reviewed, isPreparing, isSaving } = state;
  const isIdle = !isPreparing && !isSaving;
  const isBlank = form.prompt.trim() === "";
  if (!preview) {
    const key = task ? "schedule.editPrompt" : "schedule.previewPrompt";
    return (
      <div className="schedule-review">
        <button
          type="button"
          className="button"
          disabled={!isIdle || isBlank}
          onClick={() => void previewPrompt()}
        >
          {isPreparing && <span className="spinner" />}
          {t(isPreparing ? "schedule.preparing" : key)}
        </button>
        <button
          type="button"
          className="button text"
          disabled={!isIdle || isBlank}
          onClick={() => reviewed(form.prompt.trim())}
        >
          {t("schedule.useWording")}
        </button>
      </div>
    );
  }
  const note = promptOriginalNote(preview.info, t);
  const redraft = (
    <button type="button" disabled={!isIdle} onClick={() => void previewPrompt(true)}>
      {t(isPreparing ? "schedule.preparing" : "schedule.redraft")}
    </button>
  );
  return (
    <Field label={t("schedule.executionPrompt")} action={redraft}>
      <textarea
        className="input"
        rows={4}
        aria-label={t("schedule.executionPrompt")}
        value={preview.prompt}
        disabled={!isIdle}
        onChange={(event) => reviewed(event.target.value)}
      />
      {note && <p className="schedule-note">{note}</p>}
    </Field>
  );
}
