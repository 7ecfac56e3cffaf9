/** Time as the services here see it. */
export interface Clock {
  /** Milliseconds since 1970. Can jump, also backwards, when the computer's clock is set. */
  now: () => number;
  /** Calls `callback` once, unless the function that comes back is called before. */
  after: (delayMs: number, callback: () => void) => () => void;
}

/** What waits here never keeps the process alive. */
export const systemClock: Clock = {
  now: () => Date.now(),
  after: (delayMs, callback) => {
    const timer = setTimeout(callback, delayMs).unref();
    return () => clearTimeout(timer);
  },
};
