import { type KeyboardEvent, type RefObject, useLayoutEffect, useRef, useState } from "react";
import { parseTimeText } from "../facts/schedules/schedule-form.ts";
import { AnchoredPopover } from "../kit/anchored-popover.tsx";
import { Icon } from "../kit/icons/icon.tsx";
import { useTranslation } from "../store/language.tsx";

interface ScheduleTimeFieldProps {
  label: string;
  /** "HH:MM" */
  value: string;
  disabled?: boolean;
  className?: string;
  onChange: (value: string) => void;
}

const presets = ["09:00", "12:00", "18:00", "21:00"];
const twoDigits = (_value: unknown, number: number) => String(number).padStart(2, "0");
const hours = Array.from({ length: 24 }, twoDigits);
const minutes = Array.from({ length: 60 }, twoDigits);

/** A time of the day, typed or chosen. */
export function ScheduleTimeField(props: ScheduleTimeFieldProps) {
  const { label, value, disabled, className = "", onChange } = props;
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const shown = parseTimeText(value) ?? "09:00";
  return (
    <>
      <button
        ref={trigger}
        type="button"
        className={`select ${className}`.trimEnd()}
        aria-label={`${label}: ${shown}`}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        disabled={disabled}
        onClick={() => setIsOpen(!isOpen)}
      >
        <span className="select-value">{shown}</span>
        <Icon name="chevronDown" />
      </button>
      {isOpen && !disabled && (
        <TimePopover
          label={label}
          value={shown}
          trigger={trigger}
          onChange={onChange}
          close={(isByKey) => {
            setIsOpen(false);
            if (isByKey) trigger.current?.focus();
          }}
        />
      )}
    </>
  );
}

interface TimePopoverProps extends Pick<ScheduleTimeFieldProps, "label" | "value" | "onChange"> {
  trigger: RefObject<HTMLButtonElement | null>;
  /** With true the focus goes back to the trigger. */
  close: (givesFocusBack: boolean) => void;
}

function TimePopover({ label, value, trigger, onChange, close }: TimePopoverProps) {
  const { t } = useTranslation();
  const [text, setText] = useState(value);
  const [typedOver, setTypedOver] = useState(value);
  if (typedOver !== value) {
    setTypedOver(value);
    setText(value);
  }

  const [hour = "09", minute = "00"] = value.split(":");
  const shownMinutes = minutes.filter((one) => Number(one) % 5 === 0 || one === minute);
  const choose = (time: string) => {
    onChange(time);
    close(true);
  };
  const applyText = () => {
    const time = parseTimeText(text);
    if (time) onChange(time);
    setText(time ?? value);
  };
  return (
    <AnchoredPopover trigger={trigger} label={label} className="time-popover" close={close}>
      <input
        className="input"
        aria-label={label}
        inputMode="numeric"
        maxLength={5}
        value={text}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setText(event.target.value)}
        onBlur={applyText}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
          // The form isn't meant.
          event.preventDefault();
          applyText();
          close(true);
        }}
      />
      <div className="time-presets">
        {presets.map((preset) => (
          <button
            key={preset}
            type="button"
            aria-pressed={preset === value}
            onClick={() => choose(preset)}
          >
            {preset}
          </button>
        ))}
      </div>
      <div className="time-columns">
        <TimeColumn
          label={t("ui.f0063b808736")}
          options={hours}
          value={hour}
          onChoose={(next) => onChange(`${next}:${minute}`)}
        />
        <TimeColumn
          label={t("ui.4b78665bec78")}
          options={shownMinutes}
          value={minute}
          onChoose={(next) => choose(`${hour}:${next}`)}
        />
      </div>
    </AnchoredPopover>
  );
}

interface TimeColumnProps {
  label: string;
  options: readonly string[];
  value: string;
  onChoose: (value: string) => void;
}

const steps: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };

function moveInColumn(event: KeyboardEvent<HTMLButtonElement>): void {
  const step = steps[event.key];
  const all = [...(event.currentTarget.parentElement?.children ?? [])] as HTMLElement[];
  if (step === undefined) return;
  event.preventDefault();
  all[(all.indexOf(event.currentTarget) + step + all.length) % all.length]?.focus();
}

function TimeColumn({ label, options, value, onChoose }: TimeColumnProps) {
  const list = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    list.current?.querySelector("[aria-pressed='true']")?.scrollIntoView({ block: "center" });
  }, []);
  return (
    <fieldset aria-label={label}>
      <div ref={list}>
        {options.map((option) => (
          <button
            key={option}
            type="button"
            aria-pressed={option === value}
            tabIndex={option === value ? 0 : -1}
            onClick={() => onChoose(option)}
            onKeyDown={moveInColumn}
          >
            {option}
          </button>
        ))}
      </div>
    </fieldset>
  );
}
