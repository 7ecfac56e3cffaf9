import { type Day, days as week } from "../facts/schedules/schedule-form.ts";
import { useTranslation } from "../store/language.tsx";

interface DayTogglesProps {
  days: readonly Day[];
  disabled: boolean;
  onChange: (days: readonly Day[]) => void;
}

export function DayToggles({ days, disabled, onChange }: DayTogglesProps) {
  const { t } = useTranslation();
  const toggle = (day: Day) =>
    week.map(([one]) => one).filter((one) => (one === day) !== days.includes(one));
  return (
    <fieldset className="day-toggles" aria-label={t("schedule.weekdayLabel")}>
      {week.map(([day, key]) => (
        <button
          key={day}
          type="button"
          aria-pressed={days.includes(day)}
          disabled={disabled}
          onClick={() => onChange(toggle(day))}
        >
          {t(key)}
        </button>
      ))}
    </fieldset>
  );
}
