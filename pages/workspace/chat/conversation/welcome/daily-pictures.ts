import type { WorkspaceApi } from "../../../store/workspace-api.ts";
import { type DailyPicture, pictureOf, vignetteForDate } from "./vignettes.ts";

/** What was sent, so that it is there at once when a page opens. */
const storageKeys = {
  today: "zundra.ui.dailyVignette.v1",
  next: "zundra.ui.dailyVignette.next.v1",
} as const;
type StorageKey = keyof typeof storageKeys;

const retryMs = 30_000;
/** From this hour on, tomorrow's picture is fetched. */
const evening = 18;

/** "YYYY-MM-DD" where the user is. */
function dateOf(time: Date): string {
  const parts = [time.getFullYear(), time.getMonth() + 1, time.getDate()];
  return parts.map((part) => String(part).padStart(2, "0")).join("-");
}

/** Knows the picture of the day: one that a service sends, or one of the program's own. */
export class DailyPictures {
  readonly #api: WorkspaceApi | undefined;
  readonly #now: () => Date;
  readonly #pictures = new Map<string, DailyPicture>();
  readonly #sent = new Set<string>();
  /** When each day was last asked for. */
  readonly #asked = new Map<string, number>();
  readonly #listeners = new Set<() => void>();
  #retry: ReturnType<typeof setTimeout> | undefined;

  constructor(api: WorkspaceApi | undefined, now = () => new Date()) {
    this.#api = api;
    this.#now = now;
    for (const key of Object.values(storageKeys)) this.#add(stored(key));
  }

  /** Nothing as long as one may still come. */
  readonly today = (): DailyPicture | undefined => {
    const date = dateOf(this.#now());
    if (!this.#api?.dailyVignette?.get) this.#useOwn(date);
    return this.#pictures.get(date);
  };

  /** Looks for the picture, and for the next day's, until the returned function is called. */
  readonly subscribe = (listener: () => void): (() => void) => {
    const refresh = () => void this.#refresh();
    const end = this.#api?.chats?.onEvent?.((event) => {
      if (event.type === "daily-vignette-updated") this.#keep(event.vignette, "today");
    });
    this.#listeners.add(listener);
    window.addEventListener("focus", refresh);
    refresh();
    return () => {
      this.#listeners.delete(listener);
      window.removeEventListener("focus", refresh);
      end?.();
      if (this.#listeners.size === 0) clearTimeout(this.#retry);
    };
  };

  async #refresh(): Promise<void> {
    const now = this.#now();
    const date = dateOf(now);
    await this.#fetch(date, "today");
    this.#useOwn(date);
    this.#tell();
    clearTimeout(this.#retry);
    if (!this.#api?.dailyVignette?.get || this.#listeners.size === 0) return;
    const tomorrow = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1);
    const isSent = this.#sent.has(date);
    const pause = isSent ? tomorrow.getTime() - now.getTime() : retryMs;
    this.#retry = setTimeout(() => void this.#refresh(), pause);
    if (isSent && now.getHours() >= evening) await this.#fetch(dateOf(tomorrow), "next");
  }

  async #fetch(date: string, place: StorageKey): Promise<void> {
    const get = this.#api?.dailyVignette?.get;
    const now = this.#now().getTime();
    const isRecent = now - (this.#asked.get(date) ?? -Infinity) < retryMs;
    if (!get || this.#sent.has(date) || isRecent) return;
    this.#asked.set(date, now);
    const answer = await get(date).catch(() => null);
    if (answer?.date === date) this.#keep(answer, place);
  }

  #keep(vignette: unknown, place: StorageKey): void {
    this.#add(vignette);
    try {
      localStorage.setItem(storageKeys[place], JSON.stringify(vignette));
    } catch {
      // Full or forbidden: the next page asks again.
    }
    this.#tell();
  }

  #add(vignette: unknown): void {
    const picture = pictureOf(vignette);
    if (!picture) return;
    this.#pictures.set(picture.date, picture);
    this.#sent.add(picture.date);
  }

  #useOwn(date: string): void {
    if (!this.#pictures.has(date)) this.#pictures.set(date, vignetteForDate(date));
  }

  #tell(): void {
    for (const listener of this.#listeners) listener();
  }
}

function stored(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? "null");
  } catch {
    return undefined;
  }
}
