import { join } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { type Clock, steadyClock } from "@zundra/system/clock";
import { PrivateState } from "../files/private-state.ts";

export const BROWSER_ZOOM_LEVELS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2] as const;
const smallest = BROWSER_ZOOM_LEVELS[0];
const largest = 2;

const maximumHosts = 200;
const writeDelayMs = 150;

export const round = (zoom: number) => Math.round(zoom * 100) / 100;
export const clampZoom = (zoom: number) => Math.min(largest, Math.max(smallest, zoom));
/** Steps and whole numbers are kept as fractions, and two of them are never quite equal. */
export const isSameZoom = (one: number, other: number) => Math.abs(one - other) <= 0.01;

/** The next step in that direction; a zoom between two steps goes to the nearer end. */
export function nextZoomFactor(current: number, direction: "in" | "out"): number {
  const zoom = round(current);
  return direction === "in"
    ? (BROWSER_ZOOM_LEVELS.find((level) => level > zoom + 0.01) ?? largest)
    : (BROWSER_ZOOM_LEVELS.findLast((level) => level < zoom - 0.01) ?? smallest);
}

/** Under which zooms are remembered. */
export function browserHostKey(address: string): string | undefined {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  // Pages that agents made have another host each time.
  const isKept = url && /^https?:$/.test(url.protocol) && !url.hostname.endsWith(".invalid");
  return isKept ? url.hostname.toLowerCase() : undefined;
}

interface SavedZooms {
  version: 1;
  hosts: Record<string, number>;
}

/** How large the user wants the pages of each host, from one run to the next. */
export class BrowserZooms {
  /** The one that was changed last comes last. */
  readonly #hosts: Map<string, number>;
  readonly #file: PrivateState<SavedZooms>;
  readonly #clock: Clock;
  #cancelWrite: (() => void) | undefined;

  /** Throws when the file can't be used. */
  constructor(folder: string, clock: Clock = steadyClock) {
    const path = join(folder, "browser-zoom.json");
    this.#file = new PrivateState(path, validate, () => ({ version: 1, hosts: {} }));
    this.#clock = clock;
    this.#hosts = new Map(Object.entries(this.#file.read().hosts).slice(0, maximumHosts));
  }

  zoomOf(address: string): number {
    return this.#hosts.get(browserHostKey(address) ?? "") ?? 1;
  }

  remember(address: string, zoom: number): void {
    const host = browserHostKey(address);
    if (!host) return;
    const wasThere = this.#hosts.delete(host);
    if (!isSameZoom(zoom, 1)) this.#hosts.set(host, round(clampZoom(zoom)));
    else if (!wasThere) return;
    const [oldest] = this.#hosts.keys();
    if (this.#hosts.size > maximumHosts && oldest !== undefined) this.#hosts.delete(oldest);
    this.#cancelWrite?.();
    this.#cancelWrite = this.#clock.after(writeDelayMs, () => this.flush());
  }

  /** Writes what has changed. */
  flush(): void {
    if (!this.#cancelWrite) return;
    this.#cancelWrite();
    this.#cancelWrite = undefined;
    try {
      this.#file.write({ version: 1, hosts: Object.fromEntries(this.#hosts) });
    } catch (error) {
      // The next change tries again.
      console.error(error);
    }
  }
}

function validate(value: unknown): SavedZooms {
  if (!isRecord(value) || value.version !== 1 || !isRecord(value.hosts)) {
    throw new Error("Unsupported browser zoom state.");
  }
  const hosts = Object.entries(value.hosts).flatMap(([host, saved]) => {
    const zoom = Number(saved);
    const isZoom = zoom >= smallest && zoom <= largest && !isSameZoom(zoom, 1);
    return isZoom && host !== "" && host.length <= 253 ? [[host.toLowerCase(), round(zoom)]] : [];
  });
  return { version: 1, hosts: Object.fromEntries(hosts) as Record<string, number> };
}
