import { findSlides, slideSize, slideTitle } from "./deck-slides.ts";
import { deckIcons, deckStyle } from "./deck-style.ts";
import { whenRead } from "./page-around.ts";

const twoDigits = (number: number) => String(number).padStart(2, "0");

/** Makes an element; its name is an id where one element has it, and a class otherwise. */
function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  marks: { id?: string; className?: string; text?: string },
  ...children: Element[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  if (marks.id) element.id = marks.id;
  if (marks.className) element.className = marks.className;
  if (marks.text !== undefined) element.textContent = marks.text;
  element.append(...children);
  return element;
}

function makeButton(label: string, drawing: string): HTMLButtonElement {
  const button = make("button", { className: "zundra-deck-btn" });
  button.type = "button";
  button.ariaLabel = label;
  button.title = label;
  button.innerHTML = `<svg viewBox="0 0 24 24" aria-hidden="true"><path d="${drawing}"/></svg>`;
  return button;
}

interface Slide {
  element: HTMLElement;
  title: string;
  thumbnail: HTMLButtonElement;
  /** Holds the slide while all are shown. */
  slot: HTMLElement;
}

/** Shows the sections of a page as a presentation. */
class DeckPlayer {
  readonly #viewport = make("div", { id: "zundra-deck-viewport" });
  readonly #grid = make("div", { id: "zundra-deck-grid" });
  readonly #stage = make("div", { id: "zundra-deck-stage" }, this.#viewport, this.#grid);
  readonly #previous = makeButton("Previous slide", deckIcons.previous);
  readonly #counter = make("span", { className: "zundra-deck-counter" });
  readonly #next = makeButton("Next slide", deckIcons.next);
  readonly #gridButton = makeButton("Slide grid view", deckIcons.grid);
  readonly #fullscreen = makeButton("Toggle fullscreen", deckIcons.fullscreen);
  readonly #root = make(
    "div",
    { id: "zundra-deck-root" },
    this.#stage,
    make(
      "div",
      { id: "zundra-deck-controls" },
      this.#previous,
      this.#counter,
      this.#next,
      make("span", { className: "zundra-deck-sep" }),
      this.#gridButton,
      this.#fullscreen,
    ),
  );
  readonly #slides: readonly Slide[];
  #current = 0;
  #isGrid = false;

  constructor(sections: readonly HTMLElement[]) {
    this.#slides = sections.map((section, index) => this.#addSlide(section, index));
  }

  start(): void {
    document.head.append(make("style", { id: "zundra-deck-player-style", text: deckStyle }));
    document.body.classList.add("zundra-deck-body");
    document.body.append(this.#root);
    this.#listen();
    this.#show(0);
    requestAnimationFrame(() => this.#scale());
  }

  #addSlide(element: HTMLElement, index: number): Slide {
    const title = slideTitle(element, index + 1);
    element.classList.add("zundra-deck-slide");
    this.#viewport.append(element);
    const slot = make("div", { className: "zundra-deck-thumb-scale" });
    const thumbnail = make(
      "button",
      { className: "zundra-deck-thumb" },
      make("div", { className: "zundra-deck-thumb-frame" }, slot),
      make(
        "div",
        { className: "zundra-deck-thumb-meta" },
        make("span", { className: "zundra-deck-thumb-num", text: twoDigits(index + 1) }),
        make("span", { className: "zundra-deck-thumb-label", text: title }),
      ),
    );
    thumbnail.type = "button";
    thumbnail.addEventListener("click", () => {
      this.#showGrid(false);
      this.#show(index);
    });
    this.#grid.append(thumbnail);
    return { element, title, thumbnail, slot };
  }

  #listen(): void {
    this.#previous.addEventListener("click", () => this.#step(-1));
    this.#next.addEventListener("click", () => this.#step(1));
    this.#gridButton.addEventListener("click", () => this.#showGrid(!this.#isGrid));
    this.#fullscreen.addEventListener("click", () => void this.#toggleFullscreen());
    document.addEventListener("keydown", (event) => this.#onKey(event));
    document.addEventListener("fullscreenchange", () => {
      this.#fullscreen.classList.toggle("is-active", document.fullscreenElement !== null);
      this.#scale();
    });
    const scale = () => this.#scale();
    new ResizeObserver(scale).observe(this.#stage);
    addEventListener("resize", scale);
  }

  #step(steps: number): void {
    this.#showGrid(false);
    this.#show(this.#current + steps);
  }

  #show(wanted: number): void {
    const last = this.#slides.length - 1;
    const current = Math.min(last, Math.max(0, wanted));
    this.#current = current;
    for (const [index, { element, thumbnail }] of this.#slides.entries()) {
      element.classList.toggle("is-active", index === current);
      thumbnail.classList.toggle("is-active", index === current);
    }
    this.#previous.disabled = current === 0;
    this.#next.disabled = current === last;
    const place = `${twoDigits(current + 1)} / ${twoDigits(last + 1)}`;
    const title = this.#slides[current]?.title;
    this.#counter.textContent = title ? `${place} · ${title}` : place;
  }

  #showGrid(isGrid: boolean): void {
    if (isGrid === this.#isGrid) return;
    this.#isGrid = isGrid;
    this.#root.classList.toggle("is-grid", isGrid);
    this.#gridButton.classList.toggle("is-active", isGrid);
    for (const { element, slot } of this.#slides) (isGrid ? slot : this.#viewport).append(element);
    this.#scale();
  }

  #scale(): void {
    if (this.#isGrid) {
      for (const { slot } of this.#slides) {
        const width = slot.parentElement?.clientWidth || 280;
        slot.style.transform = `scale(${Math.max(0.1, width / slideSize.width)})`;
      }
      return;
    }
    const width = Math.max(240, this.#stage.clientWidth - 36) / slideSize.width;
    const height = Math.max(160, this.#stage.clientHeight - 84) / slideSize.height;
    this.#viewport.style.transform = `scale(${Math.min(width, height)})`;
  }

  async #toggleFullscreen(): Promise<void> {
    if (document.fullscreenElement) {
      await document.exitFullscreen().catch(() => {});
      return;
    }
    try {
      await this.#root.requestFullscreen();
    } catch {
      const isCinema = this.#root.classList.toggle("is-cinema");
      this.#fullscreen.classList.toggle("is-active", isCinema);
    }
  }

  #onKey(event: KeyboardEvent): void {
    const { target, key } = event;
    const isTyping =
      target instanceof HTMLElement &&
      (target.isContentEditable || target.matches("input, textarea, select"));
    if (isTyping || event.metaKey || event.ctrlKey || event.altKey) return;
    if (key === "Escape") {
      this.#showGrid(false);
      return;
    }
    const steps = stepsOfKey.get(key);
    if (steps) this.#step(steps);
    else if (key === " " && !this.#isGrid && !isPressable(target)) this.#show(this.#current + 1);
    else if (key === "g" || key === "G") this.#showGrid(!this.#isGrid);
    else return;
    event.preventDefault();
  }
}

/** The space bar presses what has the focus. */
const isPressable = (target: EventTarget | null) =>
  target instanceof Element && target.matches("button, a[href], summary");

const stepsOfKey = new Map([
  ["ArrowRight", 1],
  ["ArrowDown", 1],
  ["PageDown", 1],
  ["ArrowLeft", -1],
  ["ArrowUp", -1],
  ["PageUp", -1],
]);

/** Plays the page as a presentation, if it is one. */
export function initZundraDeckPlayer(): void {
  whenRead(() =>
    requestAnimationFrame(() => {
      if (!document.body || document.getElementById("zundra-deck-root")) return;
      const slides = findSlides(document);
      if (slides.length > 0) new DeckPlayer(slides).start();
    }),
  );
}
