import { setTimeout as sleep } from "node:timers/promises";
import { Listeners } from "../listeners.ts";

/** How long the focus may be nowhere while it moves between the pages of a window, in milliseconds. */
const focusMove = 50;

/** Whoever has pressed no key for so long makes a pause, in milliseconds. */
const pauseTime = 200;

/** So long a key of an agent may keep the keyboard, in milliseconds. */
const pressTime = 500;

/** So often we look for a pause, and whether the keyboard has left the program's page. */
const mostLooks = 50;

/**
 * Whose the keyboard of a window is that holds several pages: whoever's the user last gave it to. Pages that take
 * it by themselves, as many do when they open, lose it again.
 */
export class Keyboard {
  /** Brings the keys to the page of a frame. */
  readonly #bring: (frame: number) => Promise<void>;
  /** Frames whose pages have the keys: one at most, but for a moment. */
  readonly #focused = new Set<number>();
  readonly #focus = new Listeners<[boolean]>();
  /** Tells whether one of the window's pages has them. */
  readonly onFocusChanged = this.#focus.add;
  #leaving: NodeJS.Timeout | undefined;
  #program = 0;
  #owner = 0;
  /** The page that has lost the keys last, since it had taken them by itself. */
  #takenFrom: number | undefined;
  /** The user's last press in a page of the web was for the program, which may take the keyboard. */
  #isProgramCalled = false;
  /** The shell's own menus and dialogs, which lie in the program's page, have the keys. */
  #isCovered = false;
  /** An agent's page has them for a moment. */
  #isLent = false;
  #lastLent: Promise<unknown> = Promise.resolve();
  /** How many keys the program's page had got when we looked last. */
  #keys: unknown;

  constructor(bring: (frame: number) => Promise<void>) {
    this.#bring = bring;
  }

  /** The frame of the program's page. It begins. */
  begin(program: number): void {
    this.#program = program;
    this.#owner = program;
  }

  belongsTo(frame: number): boolean {
    return this.#owner === frame;
  }

  /** The user's hand is in the page, which mostly has the keys by that. */
  enter(frame: number): void {
    this.#isProgramCalled = false;
    this.#owner = frame;
    if (this.#takenFrom === frame) void this.#bring(frame);
    this.#takenFrom = undefined;
  }

  /** The user wants to go on in the page. */
  giveTo(frame: number): void {
    this.#isProgramCalled = false;
    if (this.#owner === frame && this.#focused.has(frame)) return;
    this.#owner = frame;
    if (!this.#isCovered) void this.#bring(frame);
  }

  /** The user pressed something in a page of the web that is for the program. */
  callProgram(): void {
    this.#isProgramCalled = true;
  }

  /** The program's page wants to be written in. Only what the user has called for gets the keyboard. */
  wantedByProgram(): void {
    if (this.#isProgramCalled) this.giveTo(this.#program);
  }

  /** The page can take the keys again, or its question has come or gone. */
  async refresh(frame: number): Promise<void> {
    if (this.#owner === frame && !this.#isCovered) await this.#bring(frame);
  }

  /** Nobody sees the page any more. */
  leave(frame: number, next = this.#program): void {
    if (this.#owner === frame) this.giveTo(next);
  }

  /** A page got the keys, or lost them: then another page of the window may have them in a moment. */
  moved(frame: number, focused: boolean): void {
    clearTimeout(this.#leaving);
    if (focused) this.#focused.add(frame);
    else this.#focused.delete(frame);
    if (this.#focused.size > 0) this.#focus.emit(true);
    else this.#leaving = setTimeout(() => this.#focus.emit(false), focusMove).unref();
    if (!focused || this.#isCovered || this.#isLent) return;
    // It never takes them by itself: the user has clicked there, or come by the Tab key.
    if (frame === this.#program) this.#owner = frame;
    else if (this.#owner !== frame) {
      // That a hand did it may be told a moment later.
      this.#takenFrom = frame;
      this.takeFrom(frame);
    }
  }

  /** Whoever has the keyboard gets the keys back, if a page has taken them, or a click of an agent brought them there. */
  takeFrom(frame: number): void {
    if (this.#owner !== frame) void this.#bring(this.#isCovered ? this.#program : this.#owner);
  }

  cover(isCovered: boolean): void {
    if (this.#isCovered === isCovered) return;
    this.#isCovered = isCovered;
    if (this.#owner === this.#program) return;
    void this.#bring(isCovered ? this.#program : this.#owner);
    // What was chosen there may lead to a field of the program.
    this.#isProgramCalled = true;
  }

  /** Keys go to whichever page has the keyboard: one at a time borrows it for a moment. */
  async lend<Result>(
    frame: number,
    program: { hasIt(): Promise<unknown>; countKeys(): Promise<unknown> },
    press: () => Promise<Result>,
  ): Promise<Result> {
    const pressed = this.#lastLent.then(async () => {
      // What the user writes would get into the page: it waits for a pause.
      for (let look = 0; look < mostLooks; look += 1) {
        const keys = await program.countKeys();
        if (keys === this.#keys) break;
        this.#keys = keys;
        await sleep(pauseTime, undefined, { ref: false });
      }
      this.#isLent = true;
      try {
        await this.#bring(frame);
        // The user's own text must get none of them.
        for (let look = 0; await program.hasIt(); look += 1) {
          if (look === mostLooks) throw new Error("The user has the keyboard.");
        }
        const answer = press();
        // A page that is busy with itself answers late, or never.
        await Promise.race([answer.catch(() => {}), sleep(pressTime, undefined, { ref: false })]);
        return { answer };
      } finally {
        this.#isLent = false;
        this.takeFrom(frame);
      }
    });
    this.#lastLent = pressed.catch(() => {});
    return (await pressed).answer;
  }

  stop(): void {
    clearTimeout(this.#leaving);
  }
}
