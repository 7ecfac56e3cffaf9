import { setTimeout as delay } from "node:timers/promises";

export interface NetworkPatience {
  /** Hears that the network has gone, and that nothing waits for it any more. Without it nothing waits. */
  onNetwork?: ((isThere: boolean) => void) | undefined;
  signal?: AbortSignal | undefined;
}

/** Less than ten minutes, after which Claude Code would ask again. */
const patienceMs = 8 * 60_000;
const askAgainMs = 2_000;
/** A try ends sooner without a network. Whatever took longer was an answer that broke off, or a computer that slept. */
const longestTryMs = 15_000;

/** Asks again as long as the network is away, for some minutes. */
export async function throughLostNetwork<Answer>(
  ask: () => Promise<Answer>,
  { onNetwork, signal }: NetworkPatience,
): Promise<Answer> {
  let leftMs = patienceMs;
  let isAway = false;
  try {
    for (;;) {
      const begin = performance.now();
      try {
        return await ask();
      } catch (error) {
        if (!onNetwork || !isOffline(error) || leftMs <= 0) throw error;
      }
      if (!isAway) onNetwork(false);
      isAway = true;
      await delay(askAgainMs, undefined, signal && { signal });
      leftMs -= Math.min(performance.now() - begin, longestTryMs);
    }
  } finally {
    if (isAway) onNetwork?.(true);
  }
}

const networkCodes =
  /^(?:E(?:AI_AGAIN|CONN|HOST|NET|NOTFOUND|PIPE|TIMEDOUT)|UND_ERR_(?:CONNECT|SOCKET))/;

/** Whether a request got nowhere since there is no network, and not for a wrong certificate or address. */
function isOffline(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  return networkCodes.test(String((error as NodeJS.ErrnoException).code)) || isOffline(error.cause);
}
