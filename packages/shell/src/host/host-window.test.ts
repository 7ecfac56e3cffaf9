import { expect, test, vi } from "vitest";
import type { Connection, Session } from "../browser/connection.ts";
import { HostWindow } from "./host-window.ts";

vi.mock("node:timers/promises", () => ({ setTimeout: () => Promise.resolve() }));

test("a tab is found though the browser tells nothing of it", async () => {
  const answers: Record<string, unknown> = {
    "Target.getTargets": {
      targetInfos: [
        { targetId: "other", type: "webview", parentId: "another window", url: "about:blank" },
        { targetId: "tab", type: "webview", parentId: "window", url: "about:blank" },
      ],
    },
    "Target.attachToTarget": { sessionId: "session" },
  };
  const session = {
    send: (method: string) => Promise.resolve(answers[method] ?? {}),
    tell: () => {},
  } as unknown as Session;
  const window = new HostWindow({
    connection: { session: () => session } as unknown as Connection,
    browser: session,
    sessionId: "host",
    targetId: "window",
    closeRequested: () => true,
    gone: () => {},
    changed: () => {},
  });
  const { guest } = await window.add({ kind: "tab", partition: "web" });
  expect(guest).toEqual({ sessionId: "session", targetId: "tab" });
});
