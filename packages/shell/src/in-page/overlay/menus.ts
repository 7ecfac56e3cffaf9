import { element } from "./element.ts";
import { MenuPanels } from "./menu-panels.ts";
import type { MenuCommand, MenuEntry } from "./messages.ts";
import type { Draw, Surface } from "./stage.ts";
import { TypeAhead } from "./type-ahead.ts";

export function drawPopUpMenu(
  items: readonly MenuEntry[],
  { x, y, byKey = false }: { x: number; y: number; byKey?: boolean },
  label: string | undefined,
): Draw<number> {
  return (surface) => {
    const panels = new MenuPanels(surface);
    closeWhenLeft(surface);
    const anchor = { left: x, right: x, top: y, bottom: y };
    panels.show(items, anchor, { focusFirst: byKey, ...(label && { label }) });
    surface.onKey = (event) => panels.handleKey(event);
  };
}

/** The application menu as a bar along the top of the window, its first item focused. */
export function drawMenuBar(items: readonly MenuEntry[]): Draw<number> {
  return (surface) => {
    const bar = new MenuBar(surface, items.filter(isCommand));
    closeWhenLeft(surface);
    surface.onKey = (event) => bar.handleKey(event);
  };
}

function isCommand(item: MenuEntry): item is MenuCommand {
  return item !== "separator";
}

class MenuBar {
  readonly #surface: Surface<number>;
  readonly #panels: MenuPanels;
  readonly #titles: readonly HTMLElement[];
  readonly #commands: readonly MenuCommand[];
  readonly #typeAhead = new TypeAhead();

  constructor(surface: Surface<number>, commands: readonly MenuCommand[]) {
    this.#surface = surface;
    this.#commands = commands;
    this.#panels = new MenuPanels(surface);
    this.#titles = commands.map((command, index) => this.#title(command, index));
    const label = surface.words.labels.applicationMenu;
    surface.root.append(element("div", { role: "menubar", "aria-label": label }, ...this.#titles));
    this.#titles[0]?.focus();
    surface.root.addEventListener("keyup", (event) => {
      if (event.key === "Alt") surface.close();
    });
  }

  #title(command: MenuCommand, index: number): HTMLElement {
    const title = element(
      "div",
      {
        role: "menuitem",
        tabindex: -1,
        "aria-haspopup": command.submenu && "menu",
        "aria-expanded": command.submenu && "false",
      },
      command.label,
    );
    title.addEventListener("click", () => {
      if (title.ariaExpanded === "true") this.#panels.closeFrom(0);
      else this.#use(index, false);
    });
    title.addEventListener("pointermove", () => {
      if (this.#panels.open && title.ariaExpanded !== "true") this.#goTo(index, false);
    });
    return title;
  }

  handleKey(event: KeyboardEvent): void {
    this.#panels.handleKey(event);
    if (!event.defaultPrevented && this.#move(event)) event.preventDefault();
  }

  #move(event: KeyboardEvent): boolean {
    const current = Math.max(
      this.#titles.findIndex((title) => title.matches(":focus, [aria-expanded='true']")),
      0,
    );
    const forward = this.#surface.words.rightToLeft ? "ArrowLeft" : "ArrowRight";
    switch (event.key) {
      case "ArrowLeft":
      case "ArrowRight": {
        const step = event.key === forward ? 1 : -1;
        this.#goTo((current + step + this.#titles.length) % this.#titles.length, true);
        return true;
      }
      case "ArrowDown":
      case "Enter":
      case " ":
        this.#use(current, true);
        return true;
      case "Escape":
        if (!this.#panels.open) return false;
        this.#panels.closeFrom(0);
        return true;
      case "F10":
        this.#surface.close();
        return true;
      case "Tab":
        return true;
    }
    const labels = this.#commands.map((command) => command.label);
    const found = this.#typeAhead.find(event, labels, -1);
    if (found !== undefined) this.#use(found, true);
    return found !== undefined;
  }

  /** Once a menu is open, its neighbours open as soon as they are reached. */
  #goTo(index: number, byKey: boolean): void {
    const menuIsOpen = this.#panels.open;
    this.#panels.closeFrom(0);
    this.#titles[index]?.focus();
    if (menuIsOpen && this.#commands[index]?.submenu) this.#use(index, byKey);
  }

  #use(index: number, byKey: boolean): void {
    const [opener, command] = [this.#titles[index], this.#commands[index]];
    if (!opener || !command?.enabled) return;
    if (!command.submenu) {
      this.#surface.close(command.id);
      return;
    }
    this.#panels.closeFrom(0);
    opener.focus();
    this.#panels.show(command.submenu, opener.getBoundingClientRect(), {
      opener,
      label: command.label,
      focusFirst: byKey,
    });
  }
}

/**
 * Where a page of the web had the keyboard, it may come and go once more before it stays with a new menu,
 * in milliseconds.
 */
const arrival = 200;

/** Like menus everywhere, ours close at a click beside them and when the window changes. */
function closeWhenLeft(surface: Surface<number>): void {
  const { root } = surface;
  const close = () => surface.close();
  for (const type of ["click", "auxclick"]) {
    root.addEventListener(type, (event) => {
      if (event.target === root) close();
    });
  }
  // The page keeps the focus when it is only the stage that comes to the top again.
  const closeUnlessFocused = () => document.hasFocus() || close();
  const opened = performance.now();
  root.ownerDocument.defaultView?.addEventListener("blur", () => {
    const arriving = arrival - (performance.now() - opened);
    if (arriving > 0) setTimeout(closeUnlessFocused, arriving);
    else closeUnlessFocused();
  });
  window.addEventListener("resize", close, { signal: surface.closed });
}
