import {
  clearImmediate,
  clearInterval,
  clearTimeout,
  setImmediate,
  setInterval,
  setTimeout,
} from "node:timers";
import { afterAll, vi } from "vitest";

// The clock behind `fetch` begins with the first connection. If that were made while a test holds the time, it would
// stand still for all later files. Nobody listens here.
await fetch("http://127.0.0.1:65535/").catch(() => undefined);

/** Unit tests share their process: what a file has put in the place of something else goes with it. */
afterAll(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  // A spy on timers that stood still has just brought those back.
  const timers = { clearImmediate, clearInterval, clearTimeout, setImmediate, setInterval };
  Object.assign(globalThis, { ...timers, setTimeout });
});
