import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { expect, vi } from "vitest";
import type { RunningProgram } from "../program/running-program.ts";

const run = promisify(execFile);
const patience = { timeout: 30_000, interval: 100 };

/**
 * Sits before the screen: reads what the window shows, and uses mouse and keyboard from outside the browser, as
 * no script in a page could.
 */
export class Person {
  readonly #program: RunningProgram;

  constructor(program: RunningProgram) {
    this.#program = program;
  }

  /** Waits until the window shows the text. */
  async sees(text: string): Promise<void> {
    await vi.waitFor(async () => expect(await this.reads()).toContain(text), patience);
  }

  async seesNoMore(text: string): Promise<void> {
    await vi.waitFor(async () => expect(await this.reads()).not.toContain(text), patience);
  }

  async reads(): Promise<string> {
    return String(await this.#program.inPage("document.body.innerText"));
  }

  /** Clicks the newest control of that name that is shown and can be used. */
  async clicks(name: string): Promise<void> {
    const place = await vi.waitFor(async () => {
      const found = await this.#program.inPage(`(${placeOf.toString()})(${JSON.stringify(name)})`);
      if (!found) throw new Error(`There is no "${name}" to click:\n${await this.reads()}`);
      return found as { x: number; y: number };
    }, patience);
    await run("xdotool", ["mousemove", String(place.x), String(place.y), "click", "1"]);
  }

  async types(text: string): Promise<void> {
    await run("xdotool", ["type", "--delay", "12", text]);
  }

  async presses(...keys: string[]): Promise<void> {
    await run("xdotool", ["key", ...keys]);
  }
}

/** Runs in the page. Gives the middle of the control on the screen. */
function placeOf(name: string): { x: number; y: number } | undefined {
  const controls = "button, a, input, textarea, select, summary, [role]";
  const view = globalThis as unknown as Window & typeof globalThis;
  const found = [...view.document.querySelectorAll<HTMLElement>(controls)].filter((element) => {
    const label = element.getAttribute("aria-label") ?? element.innerText ?? "";
    const placeholder = element.getAttribute("placeholder") ?? "";
    const isNamed = [label.trim(), placeholder].includes(name);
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
