import { expect, test, vi } from "vitest";
import { ChatOutlook } from "./chat-outlook.ts";
import type { WorkspaceSnapshot } from "./snapshot.ts";
import type { WorkspaceController } from "./workspace-controller.ts";

test("what belongs to a chat stands still while another one is open", () => {
  let snapshot = {} as WorkspaceSnapshot;
  const listeners = new Set<() => void>();
  const open = (id: string, draft: string) => {
    snapshot = { chat: { id }, draft } as WorkspaceSnapshot;
    for (const listener of listeners) listener();
  };
  const store = {
    getSnapshot: () => snapshot,
    subscribe: (listener: () => void) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  } as unknown as WorkspaceController;
  open("tides", "one");

  const outlook = new ChatOutlook(store, "tides");
  const hear = vi.fn<() => void>();
  const leave = outlook.subscribe(hear);
  open("tides", "two");
  expect([hear.mock.calls.length, outlook.getSnapshot().draft]).toEqual([1, "two"]);
  open("moons", "three");
  expect([hear.mock.calls.length, outlook.getSnapshot().draft]).toEqual([1, "two"]);
  open("tides", "four");
  expect([hear.mock.calls.length, outlook.getSnapshot().draft]).toEqual([2, "four"]);

  leave();
  expect(listeners.size).toBe(0);
});
