import { expect, test, vi } from "vitest";
import { ChatViewCaches, fileCacheKey, onChatViewCachesDisposed } from "./chat-view-caches.ts";

test("the caches of an identity end together, and tell those who keep more", () => {
  const caches = new ChatViewCaches();
  const hook = vi.fn<() => void>();
  const listener = vi.fn<() => void>();
  onChatViewCachesDisposed(hook);
  caches.disposeListeners.add(listener);
  caches.images.set("a", "data:", 10);
  caches.dispose();
  caches.dispose();
  expect(caches.active).toBe(false);
  expect(caches.images.peek("a")).toBeUndefined();
  expect(hook).toHaveBeenCalledTimes(2);
  expect(listener).toHaveBeenCalledOnce();
});

const change = (kind: string) => ({ type: "fileChange", changes: [{ path: "a.txt", kind }] });
const chat = (...items: object[]) => ({ id: "c", cwd: "/p", turns: [{ id: "t", items }] });

test("a file's key changes when a turn changes or deletes it", () => {
  const keyIn = (open: ReturnType<typeof chat>, path: string, variant?: string) =>
    fileCacheKey({ getSnapshot: () => ({ chat: open }) }, "c", path, variant);
  const chats = [chat(), chat(change("add")), chat(change("add"), change("delete"))];

  expect(new Set(chats.map((open) => keyIn(open, "/p/a.txt"))).size).toBe(3);
  expect(new Set(chats.map((open) => keyIn(open, "/p/b.txt"))).size).toBe(1);
  expect(new Set(chats.map((open) => keyIn(open, "/p/a.txt", "size"))).size).toBe(1);
});
