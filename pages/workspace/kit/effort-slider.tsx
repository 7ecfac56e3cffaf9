import { useRef } from "react";
import type { CSSProperties, KeyboardEvent, PointerEvent } from "react";
import { isRightToLeft } from "./direction.ts";
import { Icon } from "./icon.tsx";
import { focusQuietly } from "./menu-focus.ts";
import type { Choice, SliderModel } from "./menu-items.ts";
import { positionAt, positionForKey, shareOf } from "./slider-positions.ts";
import "./effort-slider.css";

interface EffortSliderProps {
  slider: SliderModel;
  anchor: HTMLElement;
  close: () => void;
  onError: (failure: unknown) => void;
}

const indexOf = (options: readonly Choice[], value: string) =>
  Math.max(
    0,
    options.findIndex((option) => option.value === value),
  );

interface HeaderProps {
  slider: SliderModel;
  text: string | undefined;
  attempt: (action: () => unknown) => Promise<void>;
}

function Header({ slider, text, attempt }: HeaderProps) {
  const auto = slider.autoToggle;
  return (
    <div className="effort-header">
      <span className="effort-label">{slider.label}</span>
      {auto && text && <span aria-hidden="true">·</span>}
      {text && <span className="effort-value">{text}</span>}
      {auto && (
        <button
          type="button"
          className="icon-button effort-auto"
          aria-pressed={auto.checked}
          aria-label={auto.tooltip ?? auto.label}
          data-tooltip={auto.tooltip ?? auto.label}
          data-tooltip-side="top"
          tabIndex={0}
          onClick={() => void attempt(() => auto.onToggle(!auto.checked))}
        >
          <Icon name="bolt" />
        </button>
      )}
    </div>
  );
}

/** How hard the model thinks, in steps. */
export function EffortSlider({ slider, anchor, close, onError }: EffortSliderProps) {
  const { label, value, options, defaultValue = "medium", onChange, autoToggle } = slider;
  /** What was asked for last while dragging: the value itself may follow late. */
  const dragged = useRef<string>(undefined);
  const last = Math.max(0, options.length - 1);
  const position = indexOf(options, value);
  const text = autoToggle?.checked ? autoToggle.label : options[position]?.label;

  const attempt = async (action: () => unknown) => {
    try {
      await action();
    } catch (failure) {
      onError(failure);
    }
  };

  const moveTo = (next: number) => {
    const chosen = options[Math.max(0, Math.min(next, last))];
    if (chosen && chosen.value !== value) void attempt(() => onChange(chosen.value));
  };

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const next = positionForKey(event.key, position, last, isRightToLeft(event.currentTarget));
    if (next === undefined && event.key !== "Enter") return;
    event.preventDefault();
    event.stopPropagation();
    if (next !== undefined) {
      moveTo(next);
      return;
    }
    close();
    focusQuietly(anchor);
  };

  const follow = (event: PointerEvent<HTMLElement>) => {
    if (dragged.current === undefined) return;
    const track = event.currentTarget;
    const { left, right, width } = track.getBoundingClientRect();
    const x = isRightToLeft(track) ? right - event.clientX : event.clientX - left;
    const next = positionAt(x, width, last);
    const asked = next === undefined ? undefined : options[next]?.value;
    if (next === undefined || asked === undefined || asked === dragged.current) return;
    dragged.current = asked;
    moveTo(next);
  };

  const release = (event: PointerEvent<HTMLElement>) => {
    dragged.current = undefined;
    event.currentTarget.releasePointerCapture(event.pointerId);
  };

  const at = (index: number) => ({ "--share": shareOf(index, last) }) as CSSProperties;

  return (
    <div id="model-effort-menu" className="effort-slider">
      <Header slider={slider} text={text} attempt={attempt} />
      {!autoToggle?.checked && options.length > 0 && (
        <div
          className="effort-track"
          // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- an input shows no steps
          role="slider"
          tabIndex={0}
          aria-label={label}
          aria-valuemin={0}
          aria-valuemax={last}
          aria-valuenow={position}
          aria-valuetext={text}
          onKeyDown={onKeyDown}
          onPointerDown={(event) => {
            if (event.button !== 0) return;
            event.currentTarget.setPointerCapture(event.pointerId);
            dragged.current = value;
            follow(event);
            event.currentTarget.focus({ preventScroll: true });
          }}
          onPointerMove={follow}
          onPointerUp={release}
          onPointerCancel={release}
        >
          <span className="effort-rail" />
          <span className="effort-fill" style={at(position)} />
          {options.map((option, index) => (
            <span
              key={option.value}
              className="effort-dot"
              data-active={index <= position}
              data-current={index === position}
              data-default={index === indexOf(options, defaultValue)}
              style={at(index)}
            />
          ))}
          <span className="effort-thumb" style={at(position)} />
        </div>
      )}
    </div>
  );
}
