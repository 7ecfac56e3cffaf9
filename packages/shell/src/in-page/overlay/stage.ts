import { isBrowserChord } from "../browser-chords.ts";
import type { CoveredArea } from "../host/messages.ts";
import { element } from "./element.ts";
import type { LayerWords } from "./labels.ts";
import chooserStyles from "./chooser.css?inline";
import overlayStyles from "./overlay.css?inline";
import stageStyles from "./stage.css?inline";

/** A menu or dialog on the stage. It fills the window, and what lies below is out of reach. */
export interface Surface<Answer> {
  readonly root: HTMLElement;
  readonly words: LayerWords;
  /** Ends what listens outside the surface. */
  readonly closed: AbortSignal;
  /** Takes the surface away. Without an answer the user has cancelled. */
  close(answer?: Answer): void;
  /** Shows another surface above this one. */
  ask<Other>(draw: Draw<Other>): Promise<Other | undefined>;
  /** Sees keys before the stage does, which closes the surface on Escape and keeps the focus in. */
  onKey?: (event: KeyboardEvent) => void;
}

export type Draw<Answer> = (surface: Surface<Answer>) => void;

interface Shown {
  readonly root: HTMLElement;
  close(): void;
  onKey?: (event: KeyboardEvent) => void;
}

/**
 * The place above the page where menus and dialogs are drawn.
 *
 * It is a frame in a closed shadow tree: page code can't find it, and keys and pointer never reach
 * the page from there. A modal dialog holds it, so that nothing of the page lies above it, not even
 * the page's own modal dialogs. It exists only while something is shown.
 */
export class Stage {
  #frame: StageFrame | undefined;
  #shown: Shown[] = [];
  #queue: Promise<unknown> = Promise.resolve();
  #lastTurn = 0;
  #closeMenu: (() => void) | undefined;
  readonly #cover: (areas: CoveredArea[]) => void;

  /** Hears what of the page is covered, whenever that changes. */
  constructor(cover: (areas: CoveredArea[]) => void) {
    this.#cover = cover;
  }

  /** Dialogs wait for each other. */
  showDialog<Answer>(words: LayerWords, draw: Draw<Answer>): Promise<Answer | undefined> {
    return this.#enqueue(() => this.#show(words, draw));
  }

  /** A menu makes way for whatever comes next, even before it is there. */
  showMenu<Answer>(words: LayerWords, draw: Draw<Answer>): Promise<Answer | undefined> {
    return this.#enqueue(async (turn) => {
      if (turn !== this.#lastTurn) return undefined;
      return this.#show<Answer>(words, (surface) => {
        this.#closeMenu = () => surface.close();
        draw(surface);
      });
    });
  }

  #enqueue<Answer>(show: (turn: number) => Promise<Answer>): Promise<Answer> {
    const turn = ++this.#lastTurn;
    this.#closeMenu?.();
    const answer = this.#queue.then(documentRead).then(() => show(turn));
    this.#queue = answer.catch(() => undefined);
    return answer;
  }

  #show<Answer>(words: LayerWords, draw: Draw<Answer>): Promise<Answer | undefined> {
    return new Promise((resolve) => {
      const frame = (this.#frame ??= new StageFrame(
        words,
        (event) => this.#handleKey(event),
        // What is gone can't be answered any more: it counts as cancelled.
        () => this.#shown[0]?.close(),
        this.#cover,
      ));
      const below = this.#shown.at(-1);
      const focused = frame.document.activeElement as HTMLElement | null;
      const closing = new AbortController();
      const surface: Surface<Answer> = {
        root: element("div", { class: "surface", tabindex: -1 }),
        words,
        closed: closing.signal,
        close: (answer) => {
          if (closing.signal.aborted) return;
          closing.abort();
          this.#remove(surface);
          if (below) focused?.focus();
          resolve(answer);
        },
        ask: (drawOther) => this.#show(words, drawOther),
      };
      if (below) below.root.inert = true;
      this.#shown.push(surface);
      frame.document.body.append(surface.root);
      draw(surface);
      if (!surface.root.contains(frame.document.activeElement)) surface.root.focus();
    });
  }

  #remove(surface: Shown): void {
    while (this.#shown.at(-1) !== surface) this.#shown.at(-1)?.close();
    this.#shown.pop();
    surface.root.remove();
    const below = this.#shown.at(-1);
    if (below) {
      below.root.inert = false;
      return;
    }
    this.#closeMenu = undefined;
    this.#frame?.remove();
    this.#frame = undefined;
  }

  #handleKey(event: KeyboardEvent): void {
    const top = this.#shown.at(-1);
    if (!top || event.isComposing || event.defaultPrevented) return;
    top.onKey?.(event);
    if (event.defaultPrevented) return;
    if (event.key === "Escape") {
      event.preventDefault();
      top.close();
    } else if (event.key === "Tab") {
      keepFocusInside(top.root, event);
    } else if (isBrowserChord(event)) {
      // Nor may the application menu use it: what is on the stage comes first.
      event.preventDefault();
    }
  }
}

class StageFrame {
  readonly document: Document;
  readonly #host = element("zundra-layer" as "div", {});
  /** Neither it nor the frame is told: what is drawn there has names of its own. */
  readonly #dialog = element("dialog", { closedby: "none", role: "presentation" });
  readonly #listening = new AbortController();
  readonly #before = document.activeElement;
  #focused: HTMLElement | undefined;

  /** A page that replaces all that it has takes the frame away: `onTaken` hears of it. */
  constructor(
    words: LayerWords,
    onKey: (event: KeyboardEvent) => void,
    onTaken: () => void,
    cover: (areas: CoveredArea[]) => void,
  ) {
    const frame = element("iframe", { role: "presentation" });
    this.#dialog.append(frame);
    const shadow = this.#host.attachShadow({ mode: "closed" });
    shadow.adoptedStyleSheets = [styleSheet(window, stageStyles)];
    shadow.append(this.#dialog);
    document.documentElement.append(this.#host);
    this.#dialog.showModal();

    const inner = frame.contentWindow as Window & typeof globalThis;
    this.document = inner.document;
    this.document.adoptedStyleSheets = [styleSheet(inner, overlayStyles + chooserStyles)];
    this.document.documentElement.lang = words.language;
    this.document.documentElement.dir = words.rightToLeft ? "rtl" : "ltr";
    inner.addEventListener("keydown", ignoreHeldEnter, { capture: true });
    // Before the shell's own listeners on the window, which take what is left for the menu.
    this.document.addEventListener("keydown", onKey);
    inner.addEventListener("contextmenu", keepMenuToText, { capture: true });
    inner.focus();
    inner.addEventListener("focusin", (event) => {
      this.#focused = event.target as HTMLElement;
    });
    const { signal } = this.#listening;
    const covering = new MutationObserver(() => {
      cover(this.#covered());
      this.#tellShade();
    });
    // Menus find their place when they are there.
    const changes = { childList: true, subtree: true, attributeFilter: ["style"] };
    covering.observe(this.document.body, changes);
    signal.addEventListener("abort", () => {
      covering.disconnect();
      cover([]);
    });
    // The browser may learn late of a click into a frame, which then takes the keys away from here.
    const keepFocus = () => {
      if (!signal.aborted && document.hasFocus()) inner.focus();
    };
    inner.addEventListener("pagehide", onTaken, { signal });
    inner.addEventListener("blur", () => setTimeout(keepFocus), { signal });
    // A dialog or popover that the page opens from now on would lie above this one.
    const options = { capture: true, signal };
    document.addEventListener("toggle", (event) => this.#stayOnTop(event), options);
  }

  /** A dialog wants all attention, a menu only its place. */
  #covered(): CoveredArea[] {
    const { body } = this.document;
    const covering = body.querySelector(".dialog")
      ? [body]
      : [...body.querySelectorAll("[role='menu'], [role='menubar']")];
    return covering.map((element) => {
      const { x, y, width, height } = element.getBoundingClientRect();
      const radius = parseFloat(getComputedStyle(element).borderTopLeftRadius);
      return { x, y, width, height, radius };
    });
  }

  /** The window's own edge, which lies around the page, is to be as dark as what lies behind a dialog. */
  #tellShade(): void {
    const dimmed = this.document.querySelector(".dimmed");
    this.#host.dataset.shade = dimmed ? getComputedStyle(dimmed).backgroundColor : "0 0 0 0";
  }

  /** The focus returns to where it was in the page. */
  remove(): void {
    this.#listening.abort();
    this.#dialog.close();
    this.#host.remove();
    window.focus();
    // To a frame of the page it doesn't return by itself.
    if (this.#before instanceof HTMLIFrameElement) this.#before.focus();
  }

  #stayOnTop(event: Event): void {
    if ((event as ToggleEvent).newState !== "open") return;
    this.#dialog.close();
    this.#dialog.showModal();
    this.#focused?.focus();
  }
}

/** A style sheet made by code works in a page that allows no inline styles, too. */
function styleSheet(owner: Window & typeof globalThis, text: string): CSSStyleSheet {
  const sheet = new owner.CSSStyleSheet();
  sheet.replaceSync(text);
  return sheet;
}

/** Enter that was held since before a question came up must not answer it. */
function ignoreHeldEnter(event: KeyboardEvent): void {
  if (event.key !== "Enter" || !event.repeat) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/**
 * The browser's own menu helps in a text field; elsewhere it speaks of pages and their source. The
 * program, which makes the menus of its pages, has nothing to do with either.
 */
function keepMenuToText(event: Event): void {
  event.stopImmediatePropagation();
  if (!(event.target as Element).matches("input[type='text']")) event.preventDefault();
}

const tabStops = "button, input, select, [tabindex='0']";

function keepFocusInside(root: HTMLElement, event: KeyboardEvent): void {
  const stops = [...root.querySelectorAll<HTMLElement>(tabStops)].filter(
    (stop) => !stop.matches(":disabled, [tabindex='-1']") && stop.checkVisibility(),
  );
  const [first, last] = event.shiftKey ? [stops.at(-1), stops[0]] : [stops[0], stops.at(-1)];
  const focused = root.ownerDocument.activeElement;
  if (focused !== last && focused !== root) return;
  event.preventDefault();
  first?.focus();
}

async function documentRead(): Promise<void> {
  if (document.readyState !== "loading") return;
  await new Promise((resolve) => {
    document.addEventListener("DOMContentLoaded", resolve, { once: true });
  });
}
