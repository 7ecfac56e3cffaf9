/** Time, as something that a test can let pass. */
export interface Clock {
  /** Milliseconds since any moment; never set back. */
  now(): number;
  /** Does something later, unless the returned function is called before. It keeps no program alive. */
  after(ms: number, action: () => void): () => void;
}

export const systemClock: Clock = {
  now: () => performance.now(),
  after(ms, action) {
    const timer = setTimeout(action, ms).unref();
    return () => clearTimeout(timer);
  },
};
