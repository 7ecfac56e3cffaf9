import { isRecord } from "@zundra/protocol/values";

const key = "zundra.viteReload";
/** In milliseconds. */
const period = 15_000;
const maxReloads = 2;

export const isDevelopmentPage = (): boolean => location.protocol === "http:";

/**
 * Reloads a page of the development server when a part of it could not be fetched, because the
 * server was just building it anew; at most twice in a while. Returns whether it did.
 */
export function developmentReloadGuard(): boolean {
  if (!isDevelopmentPage()) return false;
  try {
    const now = Date.now();
    const { count, since } = readReloads(now);
    if (count >= maxReloads) return false;
    sessionStorage.setItem(key, JSON.stringify({ count: count + 1, since }));
    location.reload();
    return true;
  } catch {
    return false;
  }
}

function readReloads(now: number): { count: number; since: number } {
  const stored: unknown = JSON.parse(sessionStorage.getItem(key) ?? "null");
  const { count, since } = isRecord(stored) ? stored : {};
  const isCurrent = typeof since === "number" && now - since < period;
  return isCurrent ? { count: Number(count) || 0, since } : { count: 0, since: now };
}
