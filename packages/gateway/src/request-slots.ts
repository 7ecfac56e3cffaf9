import { createHash } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";

/** How a request ended, as far as the next ones have to know. */
export interface RequestOutcome {
  status?: number;
  retryAfterMs?: number | undefined;
}

export interface RequestSlot {
  /** Only the first call counts. */
  finish: (outcome?: RequestOutcome) => void;
}

interface Scope {
  active: number;
  waiting: (() => void)[];
  /** Nobody asks before this moment, by `performance.now`. */
  closedUntil: number;
}

const mostAtOnce = 8;
/** Whoever is told to wait for longer learns it sooner by asking. */
const longestPauseMs = 60_000;

const scopes = new Map<string, Scope>();

/** Requests that a service counts together. The key can't be read from it. */
export const requestScope = (key: string, upstream: string, model: string): string =>
  createHash("sha256").update([key, upstream, model].join("\0")).digest("hex");

/** Settles when a service may be asked once more. The caller ends every slot that it gets. */
export async function acquireRequest(name: string, signal: AbortSignal): Promise<RequestSlot> {
  signal.throwIfAborted();
  const scope = scopes.get(name) ?? { active: 0, waiting: [], closedUntil: 0 };
  scopes.set(name, scope);
  if (scope.active >= mostAtOnce) await inTurn(scope, signal);
  else scope.active += 1;
  const leave = () => {
    const next = scope.waiting.shift();
    if (next) next();
    else scope.active -= 1;
    if (scope.active === 0 && scope.closedUntil <= performance.now()) scopes.delete(name);
  };
  try {
    for (let pause = pauseOf(scope); pause > 0; pause = pauseOf(scope)) {
      await sleep(pause, undefined, { signal });
    }
  } catch (error) {
    leave();
    throw error;
  }
  let isFinished = false;
  return {
    finish({ status, retryAfterMs = 0 } = {}) {
      if (isFinished) return;
      isFinished = true;
      if (status === 429 && retryAfterMs <= longestPauseMs) {
        scope.closedUntil = Math.max(scope.closedUntil, performance.now() + retryAfterMs);
      }
      leave();
    },
  };
}

const pauseOf = ({ closedUntil }: Scope) => Math.ceil(closedUntil - performance.now());

/** The place of whoever leaves goes to the one who has waited longest. */
function inTurn({ waiting }: Scope, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const enter = () => {
      signal.removeEventListener("abort", giveUp);
      resolve();
    };
    const giveUp = () => {
      waiting.splice(waiting.indexOf(enter), 1);
      reject(signal.reason as Error);
    };
    signal.addEventListener("abort", giveUp, { once: true });
    waiting.push(enter);
  });
}
