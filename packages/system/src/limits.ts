import { setTimeout as sleep } from "node:timers/promises";

/** Somebody no longer wants the result. Has the name that the platform's own cancellations have. */
export class CancelledError extends Error {
  override name = "AbortError";
}

export class TimeoutError extends Error {
  override name = "TimeoutError";
}

/** Whether work ended because it was cancelled, by us or by the platform (`fetch`, streams, timers). */
export function isCancellation(error: unknown): boolean {
  return error instanceof Error && error.name === "AbortError";
}

export interface Limits {
  signal?: AbortSignal | undefined;
  timeoutMs?: number | undefined;
  timeoutMessage?: string;
}

/**
 * Does `work` until it is done, cancelled or out of time, whichever comes first. The signal that
 * `work` gets fires in the last two cases, and its reason is the failure that the caller sees, even
 * if `work` pays no heed to it.
 */
export async function withLimits<T>(
  limits: Limits,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const { signal: outer, timeoutMs, timeoutMessage = "The time was up." } = limits;
  const controller = new AbortController();
  const { signal } = controller;
  const cancel = () => controller.abort(outer?.reason);
  outer?.throwIfAborted();
  outer?.addEventListener("abort", cancel, { once: true });
  const timer =
    timeoutMs === undefined
      ? undefined
      : setTimeout(() => controller.abort(new TimeoutError(timeoutMessage)), timeoutMs);
  try {
    return await Promise.race([work(signal), rejectionOf(signal)]);
  } finally {
    clearTimeout(timer);
    outer?.removeEventListener("abort", cancel);
  }
}

function rejectionOf(signal: AbortSignal): Promise<never> {
  return new Promise((_resolve, reject) => {
    signal.addEventListener("abort", () => reject(signal.reason as Error), { once: true });
  });
}

/** Whether `promise` is fulfilled in time. Nothing is stopped when it isn't; a failure passes through. */
export async function settlesWithin(
  promise: Promise<unknown>,
  milliseconds: number,
): Promise<boolean> {
  const timer = new AbortController();
  const late = sleep(milliseconds, false, { signal: timer.signal }).catch(() => false);
  try {
    return await Promise.race([promise.then(() => true), late]);
  } finally {
    timer.abort();
  }
}
