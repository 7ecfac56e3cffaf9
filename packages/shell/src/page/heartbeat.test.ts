import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Heartbeat } from "./heartbeat.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("only a page that stays silent, and not for a good reason, is given up", async () => {
  let answer: (() => void) | undefined;
  let rests = false;
  const lost = vi.fn<() => void>();
  const ask = () => new Promise<void>((resolve) => (answer = resolve));
  const heartbeat = new Heartbeat({ ask, mayRest: () => rests, lost });
  heartbeat.start();
  await vi.advanceTimersByTimeAsync(22_000);
  answer?.();
  await vi.advanceTimersByTimeAsync(17_000);
  rests = true;
  await vi.advanceTimersByTimeAsync(60_000);
  rests = false;
  expect(lost).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(lost).toHaveBeenCalledOnce();
  expect(vi.getTimerCount()).toBe(0);
});
