import { useEffect } from "react";
import { targetAt } from "./tooltip-target.ts";
import { Tooltip } from "./tooltip.ts";
import "./tooltip.css";

const modifiers = ["Shift", "Control", "Alt", "Meta"];

const contains = (outer: Element | undefined, inner: unknown) =>
  inner instanceof Node && outer !== undefined && outer.contains(inner);

/** Shows the tooltips of the whole page. Gives the function that ends it. */
function startTooltips(): () => void {
  const tooltip = new Tooltip();
  const listening = new AbortController();
  /** With the mouse in use, focus alone shows nothing. */
  let byKeyboard = false;
  /** Where something was pressed last: what comes under a mouse that rests there wasn't gone to. */
  let pressed: { x: number; y: number } | undefined;

  const settle = () => {
    tooltip.hide();
    (document.fullscreenElement ?? document.body).append(tooltip.element);
  };

  const on = <Name extends keyof DocumentEventMap>(
    name: Name,
    listener: (event: DocumentEventMap[Name]) => void,
  ) =>
    document.addEventListener(name, listener, {
      capture: true,
      passive: name === "scroll",
      signal: listening.signal,
    });

  on("pointerover", (event) => {
    if (event.pointerType === "touch" || event.buttons !== 0) return;
    if (pressed?.x === event.clientX && pressed.y === event.clientY) return;
    const target = targetAt(event.target);
    if (contains(tooltip.element, event.target)) tooltip.stay();
    else if (target) tooltip.approach(target);
    else if (tooltip.target) tooltip.leave();
  });

  on("pointerout", ({ target, relatedTarget }) => {
    const left = targetAt(target);
    if (tooltip.isDismissed(left) && !contains(left ?? undefined, relatedTarget)) {
      tooltip.forgetDismissed();
    }
    const stays =
      contains(tooltip.element, relatedTarget) || contains(tooltip.target, relatedTarget);
    if (tooltip.target && !stays) tooltip.leave();
  });

  on("pointerdown", ({ target, clientX: x, clientY: y }) => {
    byKeyboard = false;
    pressed = { x, y };
    if (!contains(tooltip.element, target)) tooltip.dismiss();
  });

  on("focusin", ({ target }) => {
    const focused = targetAt(target);
    if (byKeyboard && focused) tooltip.approach(focused);
  });

  on("focusout", () => {
    tooltip.forgetDismissed();
    if (tooltip.target) tooltip.leave();
  });

  on("keydown", (event) => {
    if (event.key === "Escape") {
      if (tooltip.isShown) event.stopImmediatePropagation();
      tooltip.dismiss();
      return;
    }
    // Other keys open things, and what has the focus there wasn't gone to.
    byKeyboard = event.key === "Tab" || /^(?:Arrow|Home$|End$)/.test(event.key);
    const isPassing =
      event.key === "Tab" || event.metaKey || event.ctrlKey || modifiers.includes(event.key);
    if (!isPassing) tooltip.dismiss();
  });

  on("scroll", ({ target }) => {
    if (target instanceof Node && tooltip.target && target.contains(tooltip.target)) {
      tooltip.dismiss();
    }
  });

  on("fullscreenchange", settle);
  const dismiss = () => tooltip.dismiss();
  window.addEventListener("blur", dismiss, { signal: listening.signal });
  window.addEventListener("resize", dismiss, { signal: listening.signal });
  settle();

  return () => {
    listening.abort();
    tooltip.hide();
    tooltip.element.remove();
  };
}

/** Shows the tooltips of all elements with `data-tooltip`; once in every page. */
export function TooltipLayer(): null {
  useEffect(startTooltips, []);
  return null;
}
