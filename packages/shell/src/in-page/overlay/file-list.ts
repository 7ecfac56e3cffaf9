import { element, icon } from "./element.ts";
import type { FolderEntry } from "./messages.ts";
import { TypeAhead } from "./type-ahead.ts";

/** In pixels, as in the style sheet. */
const rowHeight = 28;

/**
 * Rows above and below the visible ones that are drawn too: scrolling shows no gaps, and rows need
 * to be drawn anew only after as many. A double click must find the same row twice.
 */
const spareRows = 16;

interface Options {
  label: string;
  language: string;
  several: boolean;
  onSelect: () => void;
  onOpen: (entry: FolderEntry) => void;
}

/** The entries of a folder. Only the rows near the visible ones exist, however many there are. */
export class FileList {
  readonly element: HTMLElement;
  readonly #options: Options;
  readonly #rows = element("div", { role: "presentation" });
  readonly #filler = element("div", { role: "presentation" }, this.#rows);
  #typeAhead = new TypeAhead();
  readonly #dates: Intl.DateTimeFormat;
  #entries: readonly FolderEntry[] = [];
  #selected = new Set<number>();
  /** The row that the keys start from, and that Enter opens; −1 when there is none yet. */
  #active = -1;
  /** Where a selection with Shift begins. */
  #anchor = 0;
  #firstDrawn = -1;

  constructor(options: Options) {
    this.#options = options;
    this.#dates = new Intl.DateTimeFormat(options.language, { dateStyle: "medium" });
    this.element = element(
      "div",
      {
        role: "listbox",
        class: "list",
        tabindex: 0,
        "aria-label": options.label,
        "aria-multiselectable": String(options.several),
      },
      this.#filler,
    );
    this.element.addEventListener("scroll", () => this.#draw());
    this.element.addEventListener("pointerdown", (event) => this.#press(event));
    this.element.addEventListener("dblclick", ({ target }) => {
      if ((target as Element).closest("[role='option']")) this.#openActive();
    });
    this.element.addEventListener("keydown", (event) => {
      if (this.#handleKey(event)) event.preventDefault();
    });
  }

  get selected(): FolderEntry[] {
    return this.#entries.filter((_, index) => this.#selected.has(index));
  }

  show(entries: readonly FolderEntry[], selectedName?: string): void {
    this.#entries = entries;
    // What was typed belongs to the folder that it has opened.
    this.#typeAhead = new TypeAhead();
    this.#active = entries.findIndex((entry) => entry.name === selectedName);
    this.#selected = new Set(this.#active < 0 ? [] : [this.#active]);
    this.#filler.style.height = `${entries.length * rowHeight}px`;
    this.element.scrollTop = 0;
    this.#firstDrawn = -1;
    this.#changed();
  }

  #changed(): void {
    this.#scrollToActive();
    this.#draw();
    this.#options.onSelect();
  }

  #scrollToActive(): void {
    if (this.#active < 0) return;
    const top = this.#active * rowHeight;
    const { scrollTop, clientHeight } = this.element;
    const highest = top + rowHeight - clientHeight;
    this.element.scrollTop = Math.min(Math.max(scrollTop, highest), top);
  }

  #draw(): void {
    const topRow = Math.floor(this.element.scrollTop / rowHeight);
    const first = Math.max(0, Math.floor(topRow / spareRows - 1) * spareRows);
    if (first !== this.#firstDrawn) {
      const end = topRow + Math.ceil(screen.height / rowHeight) + 2 * spareRows;
      const drawn = this.#entries.slice(first, end);
      this.#rows.replaceChildren(...drawn.map((entry, index) => this.#row(entry, first + index)));
      this.#rows.style.translate = `0 ${first * rowHeight}px`;
      this.#firstDrawn = first;
    }
    for (const [index, row] of [...this.#rows.children].entries()) {
      row.ariaSelected = String(this.#selected.has(first + index));
      row.classList.toggle("active", first + index === this.#active);
    }
    const activeRow = this.#rows.children[this.#active - first];
    this.element.setAttribute("aria-activedescendant", activeRow?.id ?? "");
  }

  #row({ name, folder, modified }: FolderEntry, index: number): HTMLElement {
    return element(
      "div",
      {
        role: "option",
        id: `entry-${index}`,
        "aria-setsize": this.#entries.length,
        "aria-posinset": index + 1,
      },
      icon(folder ? "folder" : "file"),
      element("span", { class: "name", dir: "auto", title: name }, name),
      element("span", { class: "date" }, modified ? this.#dates.format(modified) : ""),
    );
  }

  #press(event: PointerEvent): void {
    const top = this.element.getBoundingClientRect().top - this.element.scrollTop;
    const index = Math.floor((event.clientY - top) / rowHeight);
    if (event.button !== 0) return;
    if (index >= this.#entries.length) this.#selectNothing();
    else if (this.#options.several && (event.ctrlKey || event.metaKey)) this.#toggle(index);
    else this.#goTo(index, event.shiftKey);
  }

  #selectNothing(): void {
    this.#active = -1;
    this.#selected.clear();
    this.#changed();
  }

  #toggle(index: number): void {
    if (!this.#selected.delete(index)) this.#selected.add(index);
    this.#active = this.#anchor = index;
    this.#changed();
  }

  #goTo(index: number, extending: boolean): void {
    if (this.#entries.length === 0) return;
    this.#active = Math.min(Math.max(index, 0), this.#entries.length - 1);
    if (!extending || !this.#options.several) this.#anchor = this.#active;
    this.#select(this.#anchor, this.#active);
  }

  #select(from: number, to: number): void {
    const first = Math.min(from, to);
    const length = Math.abs(from - to) + 1;
    this.#selected = new Set(Array.from({ length }, (_, index) => first + index));
    this.#changed();
  }

  #openActive(): void {
    const entry = this.#entries[this.#active];
    if (entry) this.#options.onOpen(entry);
  }

  #handleKey(event: KeyboardEvent): boolean {
    const page = Math.max(1, Math.floor(this.element.clientHeight / rowHeight) - 1);
    const targets: Record<string, number> = {
      ArrowDown: this.#active + 1,
      ArrowUp: this.#active - 1,
      PageDown: this.#active + page,
      PageUp: this.#active - page,
      Home: 0,
      End: this.#entries.length - 1,
    };
    const target = event.altKey ? undefined : targets[event.key];
    if (target !== undefined) {
      this.#goTo(target, event.shiftKey);
      return true;
    }
    if (event.key === "Enter" && this.#active >= 0) {
      this.#openActive();
      return true;
    }
    if (this.#options.several && (event.ctrlKey || event.metaKey)) {
      if (event.key === " " && this.#active >= 0) this.#toggle(this.#active);
      else if (event.key === "a") this.#select(0, this.#entries.length - 1);
      else return false;
      return true;
    }
    const names = this.#entries.map((entry) => entry.name);
    const found = this.#typeAhead.find(event, names, this.#active);
    if (found !== undefined) this.#goTo(found, false);
    return found !== undefined;
  }
}
