import { expect, test } from "vitest";
import { ManualClock, settled } from "../../../../tests/doubles/manual-clock.ts";
import type { EngineWork } from "./engine-work.ts";
import { ResultRecovery } from "./result-recovery.ts";

test.each([
  ["refuses", 0, 5],
  ["keeps silent", 10_000, 1],
])("a service that %s is asked as often as the turn can wait", async (_name, silentMs, tries) => {
  const clock = new ManualClock();
  const updates: object[] = [];
  let asked = 0;
  const open = async () => {
    asked += 1;
    await clock.pass(silentMs);
    throw new Error("Nobody answers.");
  };
  const call = { toolCallId: "call", name: "search_web", status: "completed" };
  const recovery = new ResultRecovery({
    options: { clock },
    session: { id: "session", home: "/no-such-home", control: { open } },
    calls: { get: () => call, all: () => [], update: (change: object) => updates.push(change) },
    hooks: {},
    isActive: true,
  } as unknown as EngineWork);
  recovery.start({
    callId: "call",
    conversationId: "session",
    tool: "search_web",
    failed: false,
  });
  for (let wait = 0; wait < 5; wait += 1) {
    await settled();
    await clock.pass(450);
  }
  await recovery.settle();
  expect(asked).toBe(tries);
  expect(updates).toMatchObject([{ resultHydrated: true, resultRecoveryError: true }]);
});
