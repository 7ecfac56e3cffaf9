import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { developmentReloadGuard } from "./development-reload.ts";

const reload = vi.fn<() => void>();

beforeEach(() => {
  vi.useFakeTimers();
  const kept = new Map<string, string>();
  vi.stubGlobal("sessionStorage", {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
  });
  vi.stubGlobal("location", { protocol: "http:", reload });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  reload.mockClear();
});

test("a page of the development server reloads itself twice in a while, and no more", () => {
  const attempts = [0, 10_000, 4999, 1].map((pause) => {
    vi.advanceTimersByTime(pause);
    return developmentReloadGuard();
  });
  expect(attempts).toEqual([true, true, false, true]);
  expect(reload).toHaveBeenCalledTimes(3);
});

test("the program's own pages never do", () => {
  vi.stubGlobal("location", { protocol: "https:", reload });
  expect(developmentReloadGuard()).toBe(false);
  expect(reload).not.toHaveBeenCalled();
});
