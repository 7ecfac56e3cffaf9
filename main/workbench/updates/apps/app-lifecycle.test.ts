import { expect, test } from "vitest";
import { ManualClock } from "../../../../tests/doubles/manual-clock.ts";
import { type AppDriver, AppLifecycle } from "./app-lifecycle.ts";
import type { AppSnapshot } from "./app-snapshot.ts";

const running = (pid: number) => ({
  pid,
  launchedAt: pid,
  bundlePath: "/Applications/Claude.app",
  bundleIdentifier: "claude",
});

/** An app on a desk: `closes` says what it does when it is asked to. */
function deskWith({ pid, closes = true }: { pid?: number; closes?: boolean } = {}) {
  const app = {
    installed: true as const,
    identity: "1",
    bundlePath: "/Applications/Claude.app",
    bundleIdentifier: "claude",
    processes: pid === undefined ? [] : [running(pid)],
  };
  const asked: string[] = [];
  const driver: AppDriver = {
    inspect: async (target): Promise<AppSnapshot> => ({
      ...structuredClone(app),
      target,
      name: "Claude",
    }),
    async requestQuit() {
      asked.push("quit");
      if (closes) app.processes = [];
      return true;
    },
    waitForExit: async (_app, _timeoutMs, signal) => {
      signal.throwIfAborted();
      return closes;
    },
    async open() {
      asked.push("open");
      app.processes = [running(99)];
      return true;
    },
  };
  const clock = new ManualClock();
  const apps = new AppLifecycle({ driver, blockers: () => [], clock });
  return { app, apps, asked, clock };
}

test.each([
  ["restart", { pid: 1 }, "restarted", ["quit", "open"]],
  ["restart", {}, "opened", ["open"]],
  ["open", { pid: 1 }, "already-open", []],
  ["restart", { pid: 1, closes: false }, "not-closed", ["quit"]],
] as const)("to %s an app as it is (%j) ends as %s", async (action, desk, status, steps) => {
  const { apps, asked } = deskWith(desk);
  const { id } = await apps.plan("claude-app", action);
  expect(await apps.execute(id)).toMatchObject({ status });
  expect(asked).toEqual(steps);
  await expect(apps.execute(id)).rejects.toThrow("no longer available");
});

test("an app that has changed since the user agreed is left alone", async () => {
  const { app, apps, asked, clock } = deskWith({ pid: 1 });
  const restarted = await apps.plan("claude-app", "restart");
  app.processes = [running(2)];
  expect(await apps.execute(restarted.id)).toMatchObject({ status: "changed" });
  const late = await apps.plan("claude-app", "restart");
  await clock.pass(120_001);
  expect(await apps.execute(late.id)).toMatchObject({ status: "changed" });
  await apps.stop();
  await expect(apps.plan("claude-app", "open")).rejects.toThrow("closing with Zundra");
  expect(asked).toEqual([]);
});

test("where nobody can tell of apps, nothing can be done with them", async () => {
  const apps = new AppLifecycle({
    driver: { ...({} as AppDriver), inspect: () => Promise.reject(new Error("No helper.")) },
    blockers: () => [],
  });
  expect(await apps.list()).toEqual(
    Array.from({ length: 5 }, () => expect.objectContaining({ available: false, running: null })),
  );
  const plan = await apps.plan("claude-app", "open");
  expect(plan).toMatchObject({ canExecute: false, blockers: [{ code: "component-unavailable" }] });
  expect(await apps.execute(plan.id)).toMatchObject({ status: "blocked" });
});
