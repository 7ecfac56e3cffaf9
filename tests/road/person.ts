import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { vi } from "vitest";
import type { RunningProgram } from "../program/running-program.ts";

const run = promisify(execFile);
const patience = { timeout: 60_000, interval: 100 };

/**
 * Sits before the screen: reads what a window shows, and uses mouse and keyboard from outside the browser, as
 * no script in a page could.
 */
export class Person {
  readonly #program: RunningProgram;
  readonly #window: number;
  #boxes = 0;

  /** `window` counts the open ones, in the order in which they came. */
  constructor(program: RunningProgram, window = 0) {
    this.#program = program;
    this.#window = window;
  }

  #inPage(expression: string): Promise<unknown> {
    return this.#program.inPage(expression, this.#window);
  }

  /** Waits until the window shows the text. */
  async sees(text: string): Promise<void> {
    await this.#waitFor(`the window shows "${text}"`, (shown) => shown.includes(text));
  }

  async seesNoMore(text: string): Promise<void> {
    await this.#waitFor(`"${text}" has gone`, (shown) => !shown.includes(text));
  }

  async #waitFor(what: string, isSo: (shown: string) => boolean): Promise<void> {
    await vi.waitFor(async () => {
      const shown = await this.reads();
      if (!isSo(shown)) throw new Error(`Waited until ${what}:\n${shown}`);
    }, patience);
  }

  async reads(): Promise<string> {
    return String(await this.#inPage(`(${shownText.toString()})()`));
  }

  /** Nobody can click what lies behind another window. */
  async #bringToFront(): Promise<void> {
    const isInFront = () =>
      this.#program.do(({ shell }, at) => {
        const window = shell.windows.all()[at];
        if (!window || window.isFocused()) return true;
        window.focus();
        return false;
      }, this.#window);
    await vi.waitUntil(isInFront, patience);
  }

  /** Clicks the newest control of that name that is shown, can be used, and has come to rest. */
  async clicks(name: string): Promise<void> {
    await this.#bringToFront();
    let last: Place | undefined;
    const place = await vi.waitFor(async () => {
      const found = (await this.#inPage(`(${placeOf.toString()})(${JSON.stringify(name)})`)) as
        Place | undefined;
      if (!found) throw new Error(`There is no "${name}" to click:\n${await this.reads()}`);
      const isMoving = found.x !== last?.x || found.y !== last.y;
      last = found;
      if (isMoving) throw new Error(`"${name}" keeps moving.`);
      return found;
    }, patience);
    await run("xdotool", ["mousemove", String(place.x), String(place.y), "click", "1"]);
  }

  /** Waits until the desktop shows a notice in its corner, and clicks it. */
  async clicksNotice(): Promise<void> {
    const look = ["mousemove", "1700", "1030", "getmouselocation", "--shell"];
    await vi.waitFor(async () => {
      const [, window = ""] = /WINDOW=(\d+)/.exec((await run("xdotool", look)).stdout) ?? [];
      const { stdout } = await run("xdotool", ["getwindowgeometry", "--shell", window]);
      // All else there is the desktop itself.
      if (!stdout.includes("WIDTH=360")) throw new Error("There is no notice.");
    }, patience);
    await run("xdotool", ["click", "1"]);
  }

  async types(text: string): Promise<void> {
    await run("xdotool", ["type", "--delay", "12", text]);
  }

  /** Sees a request, and reads it: what appears unasked takes no click in its first half second. */
  async isAsked(text: string): Promise<void> {
    // The transcript may show the same words earlier.
    await vi.waitFor(async () => {
      const asked = String(await this.#inPage(`(${askedText.toString()})()`));
      if (!asked.includes(text)) throw new Error(`"${text}" isn't asked:\n${await this.reads()}`);
    }, patience);
    await new Promise((resolve) => setTimeout(resolve, 700));
  }

  /** Chooses in the file dialog that opens now: a file, or what lies behind folders. */
  async chooses(...names: string[]): Promise<void> {
    const isOpen = await this.#nextBox();
    for (const name of names) {
      await this.types(name);
      await this.presses("Return");
      // The folder is read before the next key counts.
      await new Promise((resolve) => setTimeout(resolve, 400));
    }
    if (await isOpen()) await this.presses("Return");
    await vi.waitUntil(async () => !(await isOpen()), patience);
  }

  /** Answers the program's next question with what it offers first. */
  async takesTheFirstOffer(): Promise<void> {
    const isOpen = await this.#nextBox();
    await this.presses("Return");
    await vi.waitUntil(async () => !(await isOpen()), patience);
  }

  /** Waits for a box that wasn't there before. Gives what tells whether it still is: another may follow at once. */
  async #nextBox(): Promise<() => Promise<unknown>> {
    const name = `box-${(this.#boxes += 1)}`;
    const take = `(({ localName, id }, name) =>
      localName === "zundra-layer" && !id && (document.activeElement.id = name))`;
    await vi.waitUntil(
      () => this.#inPage(`${take}(document.activeElement ?? {}, "${name}")`),
      patience,
    );
    return () => this.#inPage(`document.activeElement?.id === "${name}"`);
  }

  async presses(...keys: string[]): Promise<void> {
    await run("xdotool", ["key", ...keys]);
  }
}

/** Runs in the page. */
function askedText(): string {
  const cards = document.querySelectorAll<HTMLElement>(
    ".request-card, .question-dialog, .assistant-action",
  );
  return Array.from(cards, ({ innerText }) => innerText).join("\n");
}

/** Runs in the page. */
function shownText(): string {
  const fields = document.querySelectorAll<HTMLInputElement>("input, textarea");
  return [document.body.innerText, ...Array.from(fields, ({ value }) => value)].join("\n");
}

interface Place {
  x: number;
  y: number;
}

/** Runs in the page. Gives the middle of the control on the screen. */
function placeOf(name: string): Place | undefined {
  const controls = "button, a, input, textarea, select, label, summary, [role]";
  const view = globalThis as unknown as Window & typeof globalThis;
  const found = [...view.document.querySelectorAll<HTMLElement>(controls)].filter((element) => {
    const label = element.getAttribute("aria-label") ?? element.innerText.trim().split("\n")[0];
    const placeholder = element.getAttribute("placeholder") ?? "";
    const isNamed = [label, placeholder].includes(name);
    return isNamed && !element.matches(":disabled, [aria-disabled=true]");
  });
  for (const element of found.toReversed()) {
    const { left, top, width, height } = element.getBoundingClientRect();
    const [x, y] = [left + width / 2, top + height / 2];
    const top1 = view.document.elementFromPoint(x, y);
    if (width === 0 || !top1 || !element.contains(top1)) continue;
    const border = (view.outerWidth - view.innerWidth) / 2;
    const bars = view.outerHeight - view.innerHeight - border;
    return {
      x: Math.round(view.screenX + border + x),
      y: Math.round(view.screenY + bars + y),
    };
  }
  return undefined;
}
