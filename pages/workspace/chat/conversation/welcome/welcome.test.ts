import type { Vignette } from "@zundra/protocol/records/vignette";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { DailyPictures } from "./daily-pictures.ts";
import { pictureOf, vignetteForDate } from "./vignettes.ts";

const kept = new Map<string, string>();
beforeEach(() => {
  kept.clear();
  vi.stubGlobal("window", new EventTarget());
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
  });
});
afterEach(() => vi.unstubAllGlobals());

const words = { title: "Moon", caption: "The moon.", glowTone: "sage" };
const sent = (date: string): Vignette => ({
  date,
  ...words,
  lightSrc: "data:light",
  darkSrc: "data:dark",
  source: "cloud",
});

test("the program's own pictures follow each other from day to day", () => {
  const days = ["1970-01-01", "1970-01-02", "2026-01-01", "nonsense"];
  const pictures = days.map(vignetteForDate);
  expect(pictures.map(({ title }) => title)).toEqual([
    "Evening Optics",
    "Celestial Sphere",
    "Field Bearings",
    "Evening Optics",
  ]);
  expect(pictures.map(({ opticalHeight }) => opticalHeight)).toEqual([108, 113, 106, 108]);
  expect(pictureOf(sent("2026-01-01"))?.opticalHeight).toBe(107);
  expect(pictureOf({ ...sent("2026-01-01"), darkSrc: undefined })).toBeUndefined();
});

test("without a service there is a picture at once", () => {
  const pictures = new DailyPictures(undefined, () => new Date(2026, 0, 1));
  expect(pictures.today()?.title).toBe("Field Bearings");
  expect(pictures.today()).toBe(pictures.today());
});

test("a page that stays open has the next day's picture from midnight on", async () => {
  vi.useFakeTimers({ now: new Date(2026, 0, 1, 17) });
  onTestFinished(() => void vi.useRealTimers());
  const pictures = new DailyPictures({
    dailyVignette: { get: async (date) => sent(date ?? "") },
  });
  const end = pictures.subscribe(() => {});
  await vi.advanceTimersByTimeAsync(7 * 3_600_000);
  expect(pictures.today()?.date).toBe("2026-01-02");
  end();
});

test("a service's picture is waited for, and tomorrow's is there in the morning", async () => {
  let now = new Date(2026, 0, 1, 19);
  const get = vi.fn<(date?: string | null) => Promise<Vignette | null>>(async (date) =>
    sent(date ?? ""),
  );
  const open = () => new DailyPictures({ dailyVignette: { get } }, () => now);
  const pictures = open();
  expect(pictures.today()).toBeUndefined();
  const end = pictures.subscribe(() => {});
  await vi.waitFor(() => expect(kept.size).toBe(2));
  end();
  expect(pictures.today()?.title).toBe("Moon");
  now = new Date(2026, 0, 2, 8);
  expect(open().today()?.date).toBe("2026-01-02");
  expect(get).toHaveBeenCalledTimes(2);

  get.mockResolvedValue(null);
  now = new Date(2026, 0, 3);
  const other = open();
  const endOther = other.subscribe(() => {});
  await vi.waitFor(() => expect(other.today()?.title).toBe("Evening Optics"));
  endOther();
});
