import { isRecord } from "@zundra/protocol/values";

export const COUNT_KEYS = [
  "input",
  "output",
  "cachedInput",
  "cacheCreation",
  "reasoning",
  "total",
] as const;

/**
 * Tokens, as far as somebody reported them. The input includes what was read from and written to a cache, the
 * output includes reasoning: these are never added on top.
 */
export type UsageCounters = Partial<Record<(typeof COUNT_KEYS)[number], number>>;

export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

/** The usable counters of `value`, with a total where it follows from them; nothing when there are none. */
export function tokens(value: unknown): UsageCounters | undefined {
  if (!isRecord(value)) return undefined;
  const counters = eachCounter((key) => (isCount(value[key]) ? value[key] : undefined));
  const { input, output, total } = counters;
  if (total === undefined && input !== undefined && output !== undefined) {
    if (isCount(input + output)) counters.total = input + output;
  }
  return Object.keys(counters).length > 0 ? counters : undefined;
}

/** Makes counters out of what `count` gives for each; nothing leaves one out. */
export function eachCounter(
  count: (key: keyof UsageCounters) => number | undefined,
): UsageCounters {
  const entries = COUNT_KEYS.map((key) => [key, count(key)] as const);
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined));
}
