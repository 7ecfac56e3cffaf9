import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CancelledError, isCancellation, TimeoutError, withLimits } from "./limits.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const never = () => new Promise<never>(() => {});

test("work that pays no heed to its signal still ends for the caller", async () => {
  const caller = new AbortController();
  let inner: AbortSignal | undefined;
  const work = withLimits({ signal: caller.signal, timeoutMs: 50 }, (signal) => {
    inner = signal;
    return never();
  });
  caller.abort(new CancelledError("The window closed."));
  await expect(work).rejects.toThrow("The window closed.");
  expect(inner?.aborted).toBe(true);
  expect(vi.getTimerCount()).toBe(0);
});

test("time runs out with a failure that is no cancellation", async () => {
  const work = withLimits({ timeoutMs: 50, timeoutMessage: "Too slow." }, never);
  const failure = work.catch((error: unknown) => error);
  await vi.advanceTimersByTimeAsync(50);
  expect(await failure).toEqual(new TimeoutError("Too slow."));
  expect(isCancellation(await failure)).toBe(false);
});

test("cancelled before it began, work is never started", async () => {
  const work = vi.fn<typeof never>(never);
  const failure = withLimits({ signal: AbortSignal.abort() }, work).catch((error) => error);
  expect(isCancellation(await failure)).toBe(true);
  expect(work).not.toHaveBeenCalled();
});

test("finished work leaves no timer and no listener behind", async () => {
  const { signal } = new AbortController();
  const remove = vi.spyOn(signal, "removeEventListener");
  await expect(withLimits({ signal, timeoutMs: 50 }, async () => 1)).resolves.toBe(1);
  expect(vi.getTimerCount()).toBe(0);
  expect(remove).toHaveBeenCalledOnce();
});
