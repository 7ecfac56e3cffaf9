import type { KeyboardEvent } from "react";
import { isRightToLeft } from "./direction.ts";

/** Left and right lead from tab to tab, Home and End to the first and the last, and choose at once. */
export function turnTabs(event: KeyboardEvent<HTMLElement>): void {
  const tab = event.currentTarget;
  const list = tab.closest('[role="tablist"], [data-tabs]');
  const tabs = [...(list?.querySelectorAll<HTMLElement>('[role="tab"]') ?? [])];
  const at = tabs.indexOf(tab);
  const forward = isRightToLeft(tab) ? -1 : 1;
  const places: Record<string, number> = {
    ArrowLeft: (at - forward) % tabs.length,
    ArrowRight: (at + forward) % tabs.length,
    Home: 0,
    End: -1,
  };
  const place = places[event.key];
  if (place === undefined) return;
  event.preventDefault();
  event.stopPropagation();
  const next = tabs.at(place);
  next?.focus({ preventScroll: true });
  next?.click();
}
