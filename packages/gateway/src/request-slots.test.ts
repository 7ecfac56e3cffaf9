import { expect, test } from "vitest";
import { acquireRequest, requestScope } from "./request-slots.ts";

const forEver = new AbortController().signal;

test("eight ask at once, the others in their order, and who gives up takes no place", async () => {
  const scope = requestScope("key", "https://example.com", "model");
  expect(scope).not.toContain("key");
  const slots = await Promise.all(Array.from({ length: 8 }, () => acquireRequest(scope, forEver)));
  const order: string[] = [];
  const leaving = new AbortController();
  const ninth = acquireRequest(scope, leaving.signal);
  const tenth = acquireRequest(scope, forEver).then((slot) => (order.push("tenth"), slot));
  leaving.abort();
  await expect(ninth).rejects.toThrow("aborted");
  expect(order).toEqual([]);
  slots[0]?.finish();
  slots[0]?.finish();
  (await tenth).finish();
  for (const slot of slots) slot.finish();
  // Two ends of one slot would have let a ninth in.
  const again = await Promise.all(Array.from({ length: 8 }, () => acquireRequest(scope, forEver)));
  const late = acquireRequest(scope, AbortSignal.timeout(20));
  await expect(late).rejects.toThrow("timeout");
  for (const slot of again) slot.finish();
});

test("a service that asks for a pause gets it, unless that is too long for anybody to wait", async () => {
  const begin = performance.now();
  (await acquireRequest("busy", forEver)).finish({ status: 429, retryAfterMs: 80 });
  (await acquireRequest("busy", forEver)).finish();
  expect(performance.now() - begin).toBeGreaterThanOrEqual(80);
  (await acquireRequest("spent", forEver)).finish({ status: 429, retryAfterMs: 3_600_000 });
  (await acquireRequest("spent", AbortSignal.timeout(1000))).finish();
});
