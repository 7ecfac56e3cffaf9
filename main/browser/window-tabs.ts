import type { BrowserTab, TabPlace } from "./browser-tab.ts";

const maximumTabs = 8;
/** A page that is shown so soon after another takes its place, in milliseconds. */
const successionMs = 3000;

/** A tab whose view is still being made. */
interface Opening {
  tab: Promise<BrowserTab>;
  place?: TabPlace;
  isClosed: boolean;
}

/** The tabs of one window. Only one of them is shown at a time. */
export class WindowTabs {
  /** The one that was opened last comes last. */
  readonly #tabs = new Map<string, BrowserTab>();
  readonly #opening = new Map<string, Opening>();
  /** When a page that the user was in made way, perhaps for another. */
  #keyboardLeft = -Infinity;

  get all(): readonly BrowserTab[] {
    return [...this.#tabs.values()];
  }

  /** At once, or when the tab that is being opened is there. */
  get(id: string): BrowserTab | undefined | Promise<BrowserTab | undefined> {
    const opening = this.#opening.get(id);
    if (!opening) return this.#tabs.get(id);
    const ended = opening.tab.catch(() => {});
    return ended.then(() => this.#tabs.get(id));
  }

  async add(id: string, create: () => Promise<BrowserTab>): Promise<BrowserTab> {
    this.close(id);
    this.#makeRoom();
    const opening: Opening = { tab: create(), isClosed: false };
    this.#opening.set(id, opening);
    try {
      const tab = await opening.tab;
      if (opening.isClosed) {
        tab.close();
        throw new Error("The browser tab was closed.");
      }
      this.#tabs.set(id, tab);
      if (opening.place) this.#place(tab, opening.place);
      return tab;
    } finally {
      if (this.#opening.get(id) === opening) this.#opening.delete(id);
    }
  }

  moveToEnd(tab: BrowserTab): void {
    this.#tabs.delete(tab.id);
    this.#tabs.set(tab.id, tab);
  }

  place(id: string, place: TabPlace): void {
    const opening = this.#opening.get(id);
    const tab = this.#tabs.get(id);
    if (opening) opening.place = place;
    else if (tab) this.#place(tab, place);
  }

  hideOthers(id: string): void {
    for (const tab of this.all) {
      if (tab.id === id) continue;
      this.#watchKeyboard(tab);
      tab.hide();
    }
  }

  /** With a star at its end, all that begin so. */
  close(id: string): void {
    const isMeant = (other: string) =>
      id.endsWith("*") ? other.startsWith(id.slice(0, -1)) : other === id;
    for (const [other, opening] of Array.from(this.#opening)) {
      if (!isMeant(other)) continue;
      opening.isClosed = true;
      this.#opening.delete(other);
    }
    for (const tab of this.all) {
      if (!isMeant(tab.id)) continue;
      this.#tabs.delete(tab.id);
      tab.close();
    }
  }

  /** The program's page is loaded anew. What the user has typed waits for it, and agents work on. */
  pageLeft(): void {
    for (const tab of this.all) {
      if (tab.madeAs === undefined && (tab.isKept || tab.automation)) tab.hide();
      else this.close(tab.id);
    }
  }

  #place(tab: BrowserTab, { bounds, visible, covered }: TabPlace): void {
    if (visible) this.hideOthers(tab.id);
    else this.#watchKeyboard(tab);
    tab.place(bounds, visible, covered);
    // What an agent made opens by itself, and must not get what is typed for another page.
    const mayFollow = visible && tab.madeAs === undefined;
    if (mayFollow && performance.now() - this.#keyboardLeft < successionMs) {
      this.#keyboardLeft = -Infinity;
      tab.takeKeyboard();
    }
  }

  #watchKeyboard({ visible, view }: BrowserTab): void {
    if (visible && view.focused) this.#keyboardLeft = performance.now();
  }

  /** Tabs that sleep with something of the user's in them take no room. */
  #makeRoom(): void {
    const used = this.all.filter((tab) => tab.automation || tab.visible || !tab.isKept);
    if (used.length + this.#opening.size < maximumTabs) return;
    const oldest = used.find((tab) => !tab.automation && !tab.visible);
    if (!oldest) {
      throw new Error(
        "The built-in browser is busy. Close an idle tab or wait for an active browser task.",
      );
    }
    this.close(oldest.id);
  }
}
