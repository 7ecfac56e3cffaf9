import { isRightToLeft } from "../../kit/direction.ts";
import { type BarLayout, barLayout, insetsOf } from "./bar-layout.ts";

/** How long a bar stays after the last that was done with it, in milliseconds. */
export const barLife = 420;

/** Above the dialog or menu in which its area lies, and below whatever comes over that. */
function layerOf(area: Element): string {
  if (area.closest(".restore-conflict-backdrop")) return "125";
  if (area.closest(".popover")) return "105";
  return area.closest(".overlay") ? "65" : "8";
}

function element(className: string, parent: Element): HTMLElement {
  const made = document.createElement("div");
  made.className = className;
  parent.append(made);
  return made;
}

const within = (value: number, most: number) => Math.max(0, Math.min(most, value));

/** The bar of one area. It shows on demand, and goes by itself. */
export class ScrollBar {
  readonly #area: HTMLElement;
  readonly #track: HTMLElement;
  readonly #thumb: HTMLElement;
  readonly #observer: ResizeObserver;
  /** Where the thumb was taken hold of. */
  #drag: { y: number; scrollTop: number } | undefined;
  #isHovered = false;
  #hiding: ReturnType<typeof setTimeout> | undefined;

  constructor(area: HTMLElement, layer: Element) {
    this.#area = area;
    this.#track = element("zundra-osb-track", layer);
    this.#thumb = element("zundra-osb-thumb", this.#track);
    this.#observer = new ResizeObserver(() => this.follow());
    this.#observer.observe(area);
    this.#track.addEventListener("pointerenter", () => this.#hover(true));
    this.#track.addEventListener("pointerleave", () => this.#hover(false));
    this.#track.addEventListener("pointerdown", this.#take);
    this.#track.addEventListener("pointermove", this.#move);
    for (const end of ["pointerup", "pointercancel", "lostpointercapture"]) {
      this.#track.addEventListener(end, this.#letGo);
    }
  }

  get isShown(): boolean {
    return this.#track.dataset.visible === "true";
  }

  get isDragged(): boolean {
    return this.#drag !== undefined;
  }

  show(): void {
    if (!this.#place()) return;
    this.#track.dataset.visible = "true";
    this.#hideSoon();
  }

  /** Goes where its area has gone. */
  follow(): void {
    if (this.isShown && !this.#place()) this.#hide();
  }

  remove(): void {
    clearTimeout(this.#hiding);
    this.#observer.disconnect();
    this.#track.remove();
  }

  #layout(): BarLayout | undefined {
    const area = this.#area;
    if (!area.checkVisibility({ visibilityProperty: true })) return undefined;
    const { scrollTop, scrollHeight, clientHeight } = area;
    const box = area.getBoundingClientRect();
    const scrolled = { box, scrollTop, scrollHeight, clientHeight };
    return barLayout({ ...scrolled, isRightToLeft: isRightToLeft(area) }, insetsOf(area));
  }

  /** False when there is no place for it. */
  #place(): boolean {
    const layout = this.#layout();
    if (!layout) return false;
    const { left, top, height, thumbHeight, thumbTop } = layout;
    this.#track.dataset.side = isRightToLeft(this.#area) ? "left" : "right";
    Object.assign(this.#track.style, {
      left: `${left}px`,
      top: `${top}px`,
      height: `${height}px`,
      zIndex: layerOf(this.#area),
    });
    this.#thumb.style.height = `${thumbHeight}px`;
    this.#thumb.style.transform = `translate3d(0, ${thumbTop.toFixed(2)}px, 0)`;
    return true;
  }

  #hide(): void {
    clearTimeout(this.#hiding);
    delete this.#track.dataset.visible;
  }

  #hideSoon(): void {
    clearTimeout(this.#hiding);
    this.#hiding = setTimeout(() => {
      if (!this.#isHovered && !this.#drag) this.#hide();
    }, barLife);
  }

  #hover(isHovered: boolean): void {
    this.#isHovered = isHovered;
    if (isHovered) this.show();
    else this.#hideSoon();
  }

  readonly #take = (event: PointerEvent): void => {
    const layout = this.#layout();
    if (event.button !== 0 || !layout) return;
    event.preventDefault();
    event.stopPropagation();
    if (event.target !== this.#thumb) {
      const wanted = event.clientY - layout.top - layout.thumbHeight / 2;
      this.#scrollTo((wanted / this.#travel(layout)) * layout.overflow);
    }
    this.#drag = { y: event.clientY, scrollTop: this.#area.scrollTop };
    this.#track.dataset.active = "true";
    this.#track.setPointerCapture(event.pointerId);
  };

  readonly #move = (event: PointerEvent): void => {
    const layout = this.#drag && this.#layout();
    if (!this.#drag || !layout) return;
    const way = (event.clientY - this.#drag.y) / this.#travel(layout);
    this.#scrollTo(this.#drag.scrollTop + way * layout.overflow);
  };

  readonly #letGo = (): void => {
    if (!this.#drag) return;
    this.#drag = undefined;
    delete this.#track.dataset.active;
    this.#hideSoon();
  };

  /** How far the thumb can go. */
  #travel({ height, thumbHeight }: BarLayout): number {
    return Math.max(1, height - thumbHeight);
  }

  #scrollTo(scrollTop: number): void {
    const { scrollHeight, clientHeight } = this.#area;
    this.#area.scrollTop = within(scrollTop, scrollHeight - clientHeight);
    this.follow();
  }
}
