import { useLayoutEffect, useRef } from "react";
import type { CSSProperties, KeyboardEvent, PointerEvent } from "react";
import { isRightToLeft } from "../direction.ts";
import { Icon } from "../icons/icon.tsx";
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

/**
 * The values that were asked for and haven't come yet: the next step goes on from the newest, since
 * the value itself may follow late.
 */
function useAskedValues(value: string) {
  const asked = useRef<readonly string[]>([]);
  useLayoutEffect(() => {
    const at = asked.current.indexOf(value);
    asked.current = at < 0 ? [] : asked.current.slice(at + 1);
  }, [value]);
  return {
    newest: () => asked.current.at(-1) ?? value,
    add: (next: string) => {
      asked.current = [...asked.current, next];
    },
    clear: () => {
      asked.current = [];
    },
  };
}

/** How hard the model thinks, in steps. */
export function EffortSlider({ slider, anchor, close, onError }: EffortSliderProps) {
  const { label, value, options, defaultValue = "medium", onChange, autoToggle } = slider;
  const asked = useAskedValues(value);
  const isDragging = useRef(false);
  const last = Math.max(0, options.length - 1);
  const position = indexOf(options, value);
  const text = autoToggle?.checked ? autoToggle.label : options[position]?.label;

  const attempt = async (action: () => unknown) => {
    try {
      await action();
    } catch (failure) {
      asked.clear();
      onError(failure);
    }
  };

  const moveTo = (next: number | undefined) => {
    const chosen = next === undefined ? undefined : options[Math.max(0, Math.min(next, last))];
    if (!chosen || chosen.value === asked.newest()) return;
    asked.add(chosen.value);
    void attempt(() => onChange(chosen.value));
  };

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const from = indexOf(options, asked.newest());
    const next = positionForKey(event.key, from, last, isRightToLeft(event.currentTarget));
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
    if (!isDragging.current) return;
    const track = event.currentTarget;
    const { left, right, width } = track.getBoundingClientRect();
    const x = isRightToLeft(track) ? right - event.clientX : event.clientX - left;
    moveTo(positionAt(x, width, last));
  };

  const release = (event: PointerEvent<HTMLElement>) => {
    isDragging.current = false;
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
            isDragging.current = true;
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
