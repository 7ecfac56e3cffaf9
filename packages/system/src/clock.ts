/** Time, as something that a test can let pass. */
export interface Clock {
  /** In milliseconds. */
  now: () => number;
  /** Calls `callback` once, unless the function that comes back is called before. */
  after: (delayMs: number, callback: () => void) => () => void;
}

/** What waits here never keeps the process alive. */
const after: Clock["after"] = (delayMs, callback) => {
  const timer = setTimeout(callback, delayMs).unref();
  return () => clearTimeout(timer);
};

/** Counts since 1970. Can jump, also backwards, when the computer's clock is set. */
export const systemClock: Clock = { now: () => Date.now(), after };

/** Counts since any moment, for how long something took: it is never set back. */
export const steadyClock: Clock = { now: () => performance.now(), after };
