import { createTooltipElement, fillTooltip, tooltipId } from "./tooltip-element.ts";
import { groupOf, isEligible } from "./tooltip-target.ts";

/** In milliseconds. */
const delays = {
  open: 400,
  /** From one target to its neighbour. */
  adjacent: 100,
  close: 100,
  /** For so long after a tooltip its neighbour still counts as the next one. */
  warm: 800,
};

const watched = {
  subtree: true,
  childList: true,
  attributeFilter: [
    "data-tooltip",
    "data-source-title",
    "aria-expanded",
    "aria-disabled",
    "disabled",
    "hidden",
  ],
};

function describe(target: Element, isShown: boolean) {
  const known = (target.getAttribute("aria-describedby") ?? "").split(/\s+/);
  const ids = known.filter((id) => id && id !== tooltipId);
  if (isShown) ids.push(tooltipId);
  if (ids.length > 0) target.setAttribute("aria-describedby", ids.join(" "));
  else target.removeAttribute("aria-describedby");
}

/** The one tooltip of a page: whose it is, and when it comes and goes. */
export class Tooltip {
  readonly element = createTooltipElement();
  #target: HTMLElement | undefined;
  #dismissed: HTMLElement | undefined;
  #group: Element | null = null;
  #isShown = false;
  #warmUntil = 0;
  #opening: ReturnType<typeof setTimeout> | undefined;
  #closing: ReturnType<typeof setTimeout> | undefined;
  readonly #observer = new MutationObserver(() => this.#refresh());

  get target(): HTMLElement | undefined {
    return this.#target;
  }

  get isShown(): boolean {
    return this.#isShown;
  }

  /** The pointer or the keyboard has come to a target. */
  approach(target: HTMLElement): void {
    this.stay();
    if (target === this.#dismissed || !isEligible(target)) this.hide();
    else if (target === this.#target) this.#refresh();
    else this.#wait(target);
  }

  #wait(target: HTMLElement) {
    const group = groupOf(target);
    const isNext = group !== null && group === this.#group;
    const isWarm = this.#isShown || Date.now() < this.#warmUntil;
    this.hide();
    this.#target = target;
    this.#group = group;
    this.#observer.observe(document, watched);
    this.#opening = setTimeout(
      () => this.#show(target),
      isNext && isWarm ? delays.adjacent : delays.open,
    );
  }

  /** Takes a coming end back. */
  stay(): void {
    clearTimeout(this.#closing);
  }

  leave(): void {
    this.stay();
    this.#closing = setTimeout(() => this.hide(), delays.close);
  }

  /** Hides the tooltip, and keeps it hidden until the pointer has left the target. */
  dismiss(): void {
    this.#dismissed = this.#target ?? this.#dismissed;
    this.hide();
  }

  forgetDismissed(): void {
    this.#dismissed = undefined;
  }

  isDismissed(target: Element | null): boolean {
    return target !== null && target === this.#dismissed;
  }

  hide(): void {
    clearTimeout(this.#opening);
    this.stay();
    if (!this.#target) return;
    this.#observer.disconnect();
    describe(this.#target, false);
    if (this.#isShown) this.#warmUntil = Date.now() + delays.warm;
    this.#target = undefined;
    this.#isShown = false;
    this.element.hidden = true;
    this.element.textContent = "";
  }

  #show(target: HTMLElement) {
    if (!isEligible(target)) {
      this.hide();
      return;
    }
    describe(target, true);
    this.element.hidden = false;
    fillTooltip(this.element, target);
    this.#isShown = true;
    this.#refresh();
  }

  #refresh() {
    if (!this.#target) return;
    if (!isEligible(this.#target)) this.hide();
    else if (this.#isShown) fillTooltip(this.element, this.#target);
  }
}
