import { expect, test, vi } from "vitest";
import { ResourceCache } from "./resource-cache.ts";

const weigh = (text: string) => text.length;

function makeCache() {
  const clock = { now: 0 };
  return { clock, cache: new ResourceCache({ limit: 2, budget: 20, weigh, now: () => clock.now }) };
}

test("what wasn't used for longest goes first, by number and by cost", () => {
  const { cache } = makeCache();
  cache.set("a", "1", 10);
  cache.set("b", "2", 10);
  cache.peek("a");
  cache.set("c", "3", 10);
  expect(["a", "b", "c"].map((key) => cache.peek(key))).toEqual(["1", undefined, "3"]);

  cache.set("d", "x".repeat(16), 10);
  expect(["a", "c", "d"].map((key) => cache.peek(key)?.length)).toEqual([undefined, undefined, 16]);
  cache.set("d", "x".repeat(19), 10);
  expect(cache.peek("d")).toBeUndefined();
});

test("an old value is loaded anew, once for all who ask", async () => {
  const { cache, clock } = makeCache();
  cache.set("a", "old", 10);
  const load = vi.fn<() => Promise<string>>(async () => "new");
  expect(await cache.read("a", load, 10)).toBe("old");
  clock.now = 10;
  expect(await Promise.all([cache.read("a", load, 10), cache.read("a", load, 10)])).toEqual([
    "new",
    "new",
  ]);
  expect(load).toHaveBeenCalledOnce();
  expect(cache.peek("a")).toBe("new");
});

test("a value that expires as it is read is still given", async () => {
  let now = 0;
  const cache = new ResourceCache({ limit: 2, budget: 20, weigh, now: () => now++ });
  cache.set("a", "old", 2);
  expect(await cache.read("a", () => "new", 10)).toBe("old");
});

test("a failed load leaves room for the next", async () => {
  const { cache } = makeCache();
  await expect(cache.read("a", () => Promise.reject(new Error("gone")), 10)).rejects.toThrow(
    "gone",
  );
  expect(await cache.read("a", () => "back", 10)).toBe("back");
});

test("a cleared cache starts no load, and takes no value of one that ran", async () => {
  const { cache } = makeCache();
  const load = vi.fn<() => string>(() => "late");
  const waiting = cache.read("a", load, 10);
  cache.clear();
  await expect(waiting).rejects.toThrow("Resource cache scope changed.");
  expect(load).not.toHaveBeenCalled();

  const clearing = async () => {
    cache.clear();
    return "late";
  };
  expect(await cache.read("b", clearing, 10)).toBe("late");
  expect(cache.peek("b")).toBeUndefined();
});
