import { useLayoutEffect, useRef, useState } from "react";
import type { ReactNode, RefObject, TouchEventHandler } from "react";
import { createPortal } from "react-dom";
import { focusAt, focusPlaceOf } from "./focus/focus-place.ts";
import { useOverlayLayer } from "./overlay-layers.ts";
import { guardUnasked } from "./unasked.ts";
import "./dialog.css";

/** Open dialogs, the newest last: only that one hears keys and presses on its backdrop. */
const stack: HTMLElement[] = [];

const isTop = (section: HTMLElement | null) =>
  section !== null && stack.at(-1) === section && !document.getElementById("popover");

const focusable =
  "button:enabled, input:enabled, textarea:enabled, select:enabled, summary, a[href], [tabindex='0']";

/** Tab knows a group of tabs or radio buttons as one stop: the chosen one, or where the focus is. */
function isOwnStop(element: HTMLElement): boolean {
  if (element.tabIndex < 0) return false;
  if (!(element instanceof HTMLInputElement && element.type === "radio" && element.name)) {
    return true;
  }
  const group = [
    ...(element.form ?? document).querySelectorAll<HTMLInputElement>("input:enabled"),
  ].filter(({ type, name }) => type === "radio" && name === element.name);
  const stop =
    group.find(({ checked }) => checked) ?? group.find((radio) => radio.matches(":focus"));
  return element === (stop ?? group[0]);
}

const isShown = (element: HTMLElement) => element.checkVisibility({ visibilityProperty: true });

const focus = (element: HTMLElement | null) => element?.focus({ preventScroll: true });

/** Keeps Tab inside the section: from its last element the way leads to the first, and back. */
function turnTab(event: KeyboardEvent, section: HTMLElement) {
  const stops = [...section.querySelectorAll<HTMLElement>(focusable)].filter(
    (element) => isShown(element) && isOwnStop(element),
  );
  const [from, to] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
  const active = document.activeElement;
  if (section.contains(active) && active !== from && active !== section) return;
  if (active === section && !event.shiftKey) return;
  event.preventDefault();
  focus(to ?? section);
}

/** On a phone, focus that returns to a text brings the keyboard back onto the screen. */
const opensKeyboard = (element: HTMLElement) =>
  document.documentElement.dataset.shell === "mobile" &&
  (element.matches("input, textarea") || element.isContentEditable);

const fields = "button:enabled, input:enabled, select:enabled, textarea:enabled";

/** What can't take the focus would leave it on the page behind. */
function firstStop(section: HTMLElement): HTMLElement {
  const stops = [...section.querySelectorAll<HTMLElement>(`[data-autofocus], ${fields}`)].filter(
    (element) => isShown(element) && !element.matches(":disabled"),
  );
  const wanted = stops.find((element) => element.matches("[data-autofocus]"));
  // Or Enter would close what one has just opened.
  const other = stops.find((element) => !element.matches(".prompt-header > .icon-button"));
  return wanted ?? other ?? stops[0] ?? section;
}

/** Takes focus into the section while it is open, and gives it back. */
function useFocusInside(section: RefObject<HTMLElement | null>, isUnasked: boolean) {
  // For a field of the dialog that takes focus by itself, before anybody else can ask.
  const [beforeDrawing] = useState(() => document.activeElement);

  useLayoutEffect(() => {
    const element = section.current;
    if (!element) return undefined;
    stack.push(element);
    const active = document.activeElement;
    const isInside = element.contains(active);
    // Whatever gave way to the dialog has just given its focus back: that is where it came from.
    const before = isInside ? beforeDrawing : active;
    const back = before instanceof HTMLElement && focusPlaceOf(before);
    const enter = () => {
      if (!element.contains(document.activeElement)) focus(firstStop(element));
    };
    // Whoever is writing goes on where they are until they pause.
    const endGuard = isUnasked ? guardUnasked(element, enter) : enter();
    return () => {
      endGuard?.();
      stack.splice(stack.indexOf(element), 1);
      if (back && !opensKeyboard(back.element)) focusAt(back);
    };
  }, [section, beforeDrawing, isUnasked]);
}

interface DialogProps {
  children: ReactNode;
  onClose: () => void;
  /** The id of its title. */
  labelledBy: string;
  /** The id of what is read out after the title. */
  describedBy?: string | undefined;
  /** It appears by itself, whatever somebody is doing. */
  isUnasked?: boolean;
  className?: string;
  layerPriority?: number;
  overlayClassName?: string;
  onTouchStart?: TouchEventHandler;
  onTouchEnd?: TouchEventHandler;
}

/** The frame of everything modal. */
export function Dialog({
  children,
  onClose,
  labelledBy,
  describedBy,
  isUnasked = false,
  className = "dialog",
  layerPriority = 40,
  overlayClassName = "",
  onTouchStart,
  onTouchEnd,
}: DialogProps) {
  const section = useRef<HTMLElement>(null);
  useOverlayLayer(true, layerPriority, onClose);
  useFocusInside(section, isUnasked);

  useLayoutEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // Escape may only take back what an input method has composed so far.
      if (event.isComposing || !section.current || !isTop(section.current)) return;
      if (event.key === "Tab") turnTab(event, section.current);
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopImmediatePropagation();
      onClose();
    };
    document.addEventListener("keydown", onKey, true);
    return () => document.removeEventListener("keydown", onKey, true);
  }, [onClose]);

  return createPortal(
    <div
      className={`overlay ${overlayClassName}`.trimEnd()}
      role="presentation"
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return;
        // Or the press would take the focus from whoever gets it back.
        event.preventDefault();
        if (isTop(section.current)) onClose();
      }}
    >
      <section
        ref={section}
        className={className}
        // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- that tag has ways of its own with keys and focus
        role="dialog"
        aria-modal="true"
        aria-labelledby={labelledBy}
        aria-describedby={describedBy}
        tabIndex={-1}
        onTouchStart={onTouchStart}
        onTouchEnd={onTouchEnd}
      >
        {children}
      </section>
    </div>,
    document.body,
  );
}
