import type { DevicePresence } from "@zundra/protocol/session";
import { afterEach, expect, test, vi } from "vitest";
import type { WorkspaceController } from "../../store/workspace-controller.ts";
import { startPresenceReporter } from "./presence-reporter.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("somebody who types is told of every ten seconds, and another chat at once", () => {
  vi.useFakeTimers({ now: 1_000_000 });
  const page = new EventTarget();
  const place = { visibilityState: "visible", hasFocus: () => true };
  vi.stubGlobal("document", Object.assign(new EventTarget(), place));
  vi.stubGlobal("addEventListener", page.addEventListener.bind(page));
  vi.stubGlobal("navigator", { platform: "Linux" });

  const told: DevicePresence[] = [];
  const snapshot = {
    identity: { status: "signed-in", user: { uid: "ada" } },
    selected: "one",
    chat: null,
    chats: [],
  };
  let changed!: () => void;
  const stop = startPresenceReporter({
    api: { cloudDevices: { deviceId: "d", presence: (next: DevicePresence) => told.push(next) } },
    getSnapshot: () => snapshot,
    subscribe: (listener: () => void) => {
      changed = listener;
      return () => {};
    },
  } as unknown as WorkspaceController);

  for (let letter = 0; letter < 125; letter += 1) {
    vi.advanceTimersByTime(100);
    page.dispatchEvent(new Event("keydown"));
    changed();
  }
  expect(told.map(({ lastInteractionAt }) => lastInteractionAt)).toEqual([1_000_000, 1_009_900]);

  snapshot.selected = "two";
  changed();
  expect(told.slice(2)).toMatchObject([{ activeChatId: "two", lastInteractionAt: 1_012_500 }]);
  stop();
});
