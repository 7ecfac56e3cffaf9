import { lstatSync, rmSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isRecord } from "@zundra/protocol/values";
import type { Rectangle } from "@zundra/shell/desktop-shell";
import { type Clock, steadyClock } from "@zundra/system/clock";
import { PrivateState } from "../files/private-state.ts";

const writeDelayMs = 180;

/** Where a window was, and how. */
export interface WindowPlacement {
  /** When it was neither maximised nor full screen. */
  bounds: Rectangle;
  fullscreen: boolean;
  maximized: boolean;
}

interface WindowState {
  version: 1;
  window: WindowPlacement | null;
}

/** Remembers the place of the workspace window from one run to the next. */
export class WindowStateStore {
  readonly #file: PrivateState<WindowState>;
  readonly #clock: Clock;
  #saved: WindowPlacement | null;
  #window: WindowPlacement | null;
  #cancelWrite = () => {};

  /** Throws when the file can't be used, which then stays as it is. */
  constructor(folder: string, clock = steadyClock) {
    const path = join(folder, "window-state.json");
    removeEmpty(path);
    this.#file = new PrivateState(path, validate, () => ({ version: 1, window: null }));
    this.#clock = clock;
    this.#saved = this.#file.read().window;
    this.#window = this.#saved;
  }

  get(): WindowPlacement | null {
    return structuredClone(this.#window);
  }

  /** Saves the placement when it hasn't changed for a moment. */
  set(placement: WindowPlacement): void {
    this.#window = placement;
    this.#cancelWrite();
    this.#cancelWrite = this.#clock.after(writeDelayMs, () => {
      try {
        this.flush();
      } catch {
        // The next change tries again, and so does the end of the program.
      }
    });
  }

  flush(): void {
    this.#cancelWrite();
    // Opening a window where it was before costs no write.
    if (isDeepStrictEqual(this.#window, this.#saved)) return;
    this.#file.write({ version: 1, window: this.#window });
    this.#saved = this.#window;
  }
}

/** A file without content holds nothing to be kept, but would never be replaced. */
function removeEmpty(path: string): void {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (status?.isFile() && status.size === 0) rmSync(path);
}

const sides = ["x", "y", "width", "height"] as const;

export function validate(value: unknown): WindowState {
  if (!isRecord(value) || value.version !== 1) throw new Error("Unsupported window state.");
  if (!hasOnly(value, ["version", "window"])) throw new Error("Unknown window state fields.");
  const { window } = value;
  if (window === null) return { version: 1, window };
  if (!isRecord(window) || !isRecord(window.bounds)) throw invalidBounds();
  const { bounds, fullscreen, maximized } = window;
  if (!hasOnly(window, ["bounds", "fullscreen", "maximized"]) || !hasOnly(bounds, sides)) {
    throw new Error("Unknown window placement fields.");
  }
  const isPlace = sides.every((side) => Number.isFinite(bounds[side]));
  const { x, y, width, height } = bounds as unknown as Rectangle;
  if (!isPlace || width < 1 || height < 1) throw invalidBounds();
  if (typeof fullscreen !== "boolean" || typeof maximized !== "boolean") throw invalidBounds();
  return { version: 1, window: { bounds: { x, y, width, height }, fullscreen, maximized } };
}

const invalidBounds = () => new Error("Invalid saved window bounds.");

function hasOnly(record: Record<string, unknown>, fields: readonly string[]): boolean {
  return Object.keys(record).every((field) => fields.includes(field));
}
