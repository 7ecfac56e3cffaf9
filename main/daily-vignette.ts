import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Vignette } from "@zundra/protocol/records/vignette";
import { readCheckedFile } from "@zundra/system/read-file";
import * as z from "zod";
import { writePrivateFile } from "./files/private-file.ts";
import { readAtMost } from "./network/read-at-most.ts";
import type { Fetch } from "./network/system-fetch.ts";

const fetchMs = 45_000;
const maximumBytes = 16 * 1024 * 1024;
const retentionDays = 14;
/** From this hour on, tomorrow's picture is fetched as well. */
const eveningHour = 18;

const textOrNone = z.string().optional().catch(undefined);
const numberOrNone = z.number().optional().catch(undefined);
const recordSchema = z.looseObject({
  format: z.literal(2),
  date: z.string(),
  themeId: textOrNone,
  pillar: textOrNone,
  title: z.string(),
  caption: z.string(),
  glowTone: z.string(),
  width: numberOrNone,
  height: numberOrNone,
  lightWebpB64: z.string().min(1),
  darkWebpB64: z.string().min(1),
});
/** A day's picture as the cloud service sends it, and as it is kept. */
type VignetteRecord = z.infer<typeof recordSchema>;

/** What a day is about. */
export interface VignetteBrief {
  themeId: string;
  title: string;
  caption: string;
  glowTone: string;
}

export interface DailyVignetteOptions {
  fetchImpl?: Fetch;
  now?: () => Date;
  /** What the day's picture must be about; its words win over those of the service. */
  expectedBrief?: (date: string) => VignetteBrief | undefined;
}

type OnUpdated = (vignette: Vignette) => void;

/** The picture above new chats: one a day, from the cloud service, kept so that it is there without network. */
export class DesktopDailyVignetteCache {
  readonly #folder: string;
  readonly #fetch: Fetch;
  readonly #now: () => Date;
  readonly #brief: DailyVignetteOptions["expectedBrief"];
  /** One for each date. */
  readonly #inFlight = new Map<string, Promise<Vignette | undefined>>();

  constructor(folder: string, options: DailyVignetteOptions = {}) {
    this.#folder = folder;
    this.#fetch = options.fetchImpl ?? ((...request) => fetch(...request));
    this.#now = options.now ?? (() => new Date());
    this.#brief = options.expectedBrief;
  }

  /** The picture of a date, or of today where that is none; nothing where no service has one. Never fails. */
  async getResolved(
    requestedDate: string | null | undefined,
    origins: readonly string[],
    onUpdated?: OnUpdated,
  ): Promise<Vignette | undefined> {
    const isDate = typeof requestedDate === "string" && isValidDateString(requestedDate);
    const date = isDate ? requestedDate : localCalendarDate(this.#now());
    const record = this.readCached(date);
    if (!record) return this.startBackgroundFetch(date, origins, onUpdated);
    const next = addLocalCalendarDays(date, 1);
    if (this.#now().getHours() >= eveningHour && !this.readCached(next)) {
      void this.startBackgroundFetch(next, origins);
    }
    return payloadOf(record);
  }

  readCached(date: string): VignetteRecord | undefined {
    try {
      const { bytes } = readCheckedFile(this.#path(date), { maximumBytes });
      return this.#reconciled(validFor(JSON.parse(bytes.toString()), date));
    } catch {
      return undefined;
    }
  }

  startBackgroundFetch(
    date: string,
    origins: readonly string[],
    onUpdated?: OnUpdated,
  ): Promise<Vignette | undefined> {
    const running = this.#inFlight.get(date);
    if (running) return running;
    const started = this.#fetchFrom(date, origins)
      .then((vignette) => {
        if (vignette) onUpdated?.(vignette);
        return vignette;
      })
      .finally(() => this.#inFlight.delete(date));
    this.#inFlight.set(date, started);
    return started;
  }

  async #fetchFrom(date: string, origins: readonly string[]): Promise<Vignette | undefined> {
    for (const origin of origins.map((text) => text.trim().replace(/\/$/, "")).filter(Boolean)) {
      try {
        const response = await this.#fetch(`${origin}/v1/daily-vignette?date=${date}`, {
          headers: { accept: "application/json" },
          signal: AbortSignal.timeout(fetchMs),
        });
        const bytes = response.ok && (await readAtMost(response, maximumBytes));
        if (!bytes) continue;
        const answer = JSON.parse(bytes.toString()) as { vignette?: unknown } | null;
        const record = this.#reconciled(validFor(answer?.vignette, date));
        if (!record) continue;
        this.#write(record);
        return payloadOf(record);
      } catch {
        // The next one may answer.
      }
    }
    return undefined;
  }

  #reconciled(record: VignetteRecord): VignetteRecord | undefined {
    const brief = this.#brief?.(record.date);
    if (!brief) return record;
    const { themeId, title, caption, glowTone } = brief;
    return record.themeId === themeId ? { ...record, title, caption, glowTone } : undefined;
  }

  #write(record: VignetteRecord): void {
    writePrivateFile(this.#path(record.date), JSON.stringify(record));
    this.#pruneOldEntries();
  }

  #pruneOldEntries(): void {
    const first = addLocalCalendarDays(localCalendarDate(this.#now()), -retentionDays);
    for (const name of readdirSync(this.#folder)) {
      const date = name.replace(/\.json$/, "");
      if (date === name || !isValidDateString(date) || date >= first) continue;
      rmSync(join(this.#folder, name), { force: true });
    }
  }

  #path(date: string): string {
    return join(this.#folder, `${date}.json`);
  }
}

function validFor(value: unknown, date: string): VignetteRecord {
  const record = recordSchema.parse(value);
  if (record.date !== date) throw new Error("This is another day's picture.");
  return record;
}

function payloadOf(record: VignetteRecord): Vignette {
  const { date, themeId, pillar, title, caption, glowTone, width, height } = record;
  return {
    date,
    title,
    caption,
    glowTone,
    ...(themeId !== undefined && { themeId }),
    ...(pillar !== undefined && { pillar }),
    ...(width !== undefined && { width }),
    ...(height !== undefined && { height }),
    lightSrc: `data:image/webp;base64,${record.lightWebpB64}`,
    darkSrc: `data:image/webp;base64,${record.darkWebpB64}`,
    source: "cloud",
  };
}

const dateForm = /^(\d{4})-(\d\d)-(\d\d)$/;

/** Whether the text is a day of the calendar: "2027-02-30" is none. */
export const isValidDateString = (text: string): boolean =>
  dateForm.test(text) && addLocalCalendarDays(text, 0) === text;

/** Where the user is. */
export function localCalendarDate(time = new Date()): string {
  const year = String(time.getFullYear()).padStart(4, "0");
  const [month, day] = [time.getMonth() + 1, time.getDate()].map((part) =>
    String(part).padStart(2, "0"),
  );
  return `${year}-${month}-${day}`;
}

export function addLocalCalendarDays(date: string, days: number): string {
  const parts = dateForm.exec(date);
  if (!parts) return localCalendarDate();
  // At noon, since some days begin at one o'clock.
  const time = new Date(2000, 0, 1, 12);
  time.setFullYear(Number(parts[1]), Number(parts[2]) - 1, Number(parts[3]) + days);
  return localCalendarDate(time);
}
