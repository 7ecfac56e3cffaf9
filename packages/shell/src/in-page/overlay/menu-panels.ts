import { element, icon } from "./element.ts";
import { placeMenu, type Anchor } from "./menu-placement.ts";
import type { MenuCommand, MenuEntry } from "./messages.ts";
import type { Surface } from "./stage.ts";
import { TypeAhead } from "./type-ahead.ts";

/** So long the pointer may cross other items on its way into a submenu, in milliseconds. */
const crossingTime = 200;

interface Row {
  readonly element: HTMLElement;
  readonly command: MenuCommand;
}

interface Panel {
  readonly element: HTMLElement;
  readonly rows: readonly Row[];
  /** What the focus returns to. */
  readonly opener: HTMLElement | undefined;
}

interface OpenOptions {
  opener?: HTMLElement;
  label?: string;
  beside?: boolean;
  focusFirst?: boolean;
}

/** An open menu with its submenus. */
export class MenuPanels {
  readonly #surface: Surface<number>;
  readonly #typeAhead = new TypeAhead();
  #panels: Panel[] = [];
  #crossing: ReturnType<typeof setTimeout> | undefined;
  /** The row that the pointer is on, until a key is pressed. */
  #pointed: Row | undefined;

  constructor(surface: Surface<number>) {
    this.#surface = surface;
    surface.closed.addEventListener("abort", () => clearTimeout(this.#crossing));
  }

  get open(): boolean {
    return this.#panels.length > 0;
  }

  show(items: readonly MenuEntry[], anchor: Anchor, options: OpenOptions): void {
    const { opener, label, beside = false, focusFirst = false } = options;
    const withChecks = items.some((item) => item !== "separator" && item.checked !== undefined);
    const menu = element("div", {
      role: "menu",
      tabindex: -1,
      class: withChecks ? "menu with-checks" : "menu",
      "aria-label": label,
    });
    const rows: Row[] = [];
    for (const item of items) {
      if (item === "separator") {
        menu.append(element("div", { role: "separator" }));
      } else {
        const row = { element: menuRow(item), command: item };
        this.#followPointer(row, this.#panels.length);
        rows.push(row);
        menu.append(row.element);
      }
    }
    this.#panels.push({ element: menu, rows, opener });
    opener?.setAttribute("aria-expanded", "true");
    this.#surface.root.append(menu);
    const { clientWidth, clientHeight } = this.#surface.root;
    const place = placeMenu(
      { width: menu.offsetWidth, height: menu.offsetHeight },
      anchor,
      { width: clientWidth, height: clientHeight },
      { beside, rightToLeft: this.#surface.words.rightToLeft },
    );
    menu.style.left = `${place.left}px`;
    menu.style.top = `${place.top}px`;
    menu.focus();
    if (focusFirst) this.#step(1);
  }

  /** Closes the panels from the given one on: 0 is the menu itself. */
  closeFrom(depth: number): void {
    clearTimeout(this.#crossing);
    for (const panel of this.#panels.splice(depth).toReversed()) {
      panel.element.remove();
      panel.opener?.setAttribute("aria-expanded", "false");
      panel.opener?.focus();
    }
  }

  /** Prevents the event's default when the key meant something here. */
  handleKey(event: KeyboardEvent): void {
    const panel = this.#panels.at(-1);
    if (!panel) return;
    this.#pointed = undefined;
    if (this.#move(event, panel)) event.preventDefault();
  }

  #move(event: KeyboardEvent, panel: Panel): boolean {
    const row = this.#focusedRow(panel);
    const { rightToLeft } = this.#surface.words;
    const isSubmenu = this.#panels.length > 1;
    switch (event.key) {
      case "ArrowDown":
        this.#step(1);
        return true;
      case "ArrowUp":
        this.#step(-1);
        return true;
      case "Home":
        focusRow(panel.rows.find(isUsable));
        return true;
      case "End":
        focusRow(panel.rows.findLast(isUsable));
        return true;
      case rightToLeft ? "ArrowLeft" : "ArrowRight":
        if (!row?.command.submenu) return false;
        this.#openSubmenu(row, true);
        return true;
      case rightToLeft ? "ArrowRight" : "ArrowLeft":
      case "Escape":
        if (isSubmenu) this.closeFrom(this.#panels.length - 1);
        return isSubmenu;
      case "Enter":
        if (row) this.#use(row, true);
        return true;
      case "Tab":
        return true;
    }
    const rows = panel.rows.filter(isUsable);
    const found = this.#typeAhead.find(
      event,
      rows.map(({ command }) => command.label),
      row ? rows.indexOf(row) : -1,
    );
    if (found !== undefined) focusRow(rows[found]);
    else if (event.key === " " && row) this.#use(row, true);
    return event.key === " " || found !== undefined;
  }

  #focusedRow(panel: Panel): Row | undefined {
    const focused = panel.element.ownerDocument.activeElement;
    return panel.rows.find((row) => row.element === focused);
  }

  #step(by: 1 | -1): void {
    const panel = this.#panels.at(-1);
    if (!panel) return;
    const rows = panel.rows.filter(isUsable);
    const focused = this.#focusedRow(panel);
    const start = focused ? rows.indexOf(focused) : by === 1 ? -1 : 0;
    focusRow(rows.at((start + by) % rows.length));
  }

  #followPointer(row: Row, depth: number): void {
    row.element.addEventListener("pointermove", () => {
      if (row === this.#pointed) return;
      this.#pointed = row;
      if (isUsable(row)) row.element.focus();
      clearTimeout(this.#crossing);
      this.#crossing = setTimeout(() => {
        this.closeFrom(depth + 1);
        if (!isUsable(row)) return;
        row.element.focus();
        if (row.command.submenu) this.#openSubmenu(row, false);
      }, crossingTime);
    });
    row.element.addEventListener("click", () => {
      this.closeFrom(depth + 1);
      if (isUsable(row)) this.#use(row, false);
    });
  }

  #use(row: Row, byKey: boolean): void {
    if (row.command.submenu) this.#openSubmenu(row, byKey);
    else this.#surface.close(row.command.id);
  }

  #openSubmenu({ element: opener, command }: Row, focusFirst: boolean): void {
    this.show(command.submenu ?? [], opener.getBoundingClientRect(), {
      opener,
      label: command.label,
      beside: true,
      focusFirst,
    });
  }
}

function isUsable(row: Row): boolean {
  return row.command.enabled;
}

function focusRow(row: Row | undefined): void {
  row?.element.focus();
}

function menuRow(command: MenuCommand): HTMLElement {
  const { label, keys, enabled, checked, submenu } = command;
  return element(
    "div",
    {
      role: checked === undefined ? "menuitem" : "menuitemcheckbox",
      tabindex: -1,
      "aria-checked": checked === undefined ? undefined : String(checked),
      "aria-disabled": enabled ? undefined : "true",
      "aria-haspopup": submenu && "menu",
      "aria-expanded": submenu && "false",
    },
    checked === true && icon("check"),
    element("span", { class: "label" }, label),
    keys !== undefined && element("span", { class: "keys" }, keys),
    submenu && icon("forward"),
  );
}
