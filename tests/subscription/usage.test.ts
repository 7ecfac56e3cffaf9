import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { connectedSubscription } from "../doubles/google-subscription.ts";
import { resolveZundraTerminalHelper } from "../../main/workbench/engine/terminal/terminal-helper.ts";
import { ZundraTerminalRuntime } from "../../main/workbench/engine/terminal/terminal-runtime.ts";
import { AccountUsage } from "../../main/workbench/google/usage/account-usage.ts";

async function open() {
  const { account, engine, double, root } = await connectedSubscription();
  const terminal = new ZundraTerminalRuntime({
    root,
    helper: () => resolveZundraTerminalHelper({ isDevelopment: true }),
    engine,
    paying: { getKey: () => null },
  });
  return {
    usage: new AccountUsage({ account, terminal, engine }),
    terminal,
    account,
    double,
    root,
  };
}

test("the plan's quotas are read past the first screens, and kept for a while", async () => {
  const { usage, terminal, account, double, root } = await open();
  const [one, other] = await Promise.all([usage.read({ force: true }), usage.read()]);
  expect(one).toMatchObject({
    tier: "Google AI Pro",
    quotas: [
      { label: "5-hour limit", remainingFraction: 0.25 },
      { label: "Weekly limit", remainingFraction: 0.8 },
    ],
  });
  expect(other).toBe(one);
  expect(account.snapshot().usage).toEqual(one);
  expect(double.record("terminal")).toMatchObject([{ cols: 110, rows: 36 }]);
  const sessions = double.record("terminal").length;
  expect(await usage.read()).toEqual(one);
  expect(double.record("terminal")).toHaveLength(sessions);

  expect(terminal.running).toBe(false);
  const [profile = ""] = readdirSync(join(root, "runtime/zundra/services/1.5.9"));
  const left = readdirSync(join(root, "runtime/zundra/services/1.5.9", profile));
  expect(left.filter((name) => name.startsWith(".zundra"))).toEqual([]);
  expect(readdirSync(root)).not.toContain("zundra-terminal-active.json");
});

test("a stop ends a look that a sign-in holds up, and the next one works", async () => {
  const { usage, terminal, double } = await open();
  double.strike({ name: "signInScreen", always: true });
  const look = usage.read({ force: true }).catch((error: Error) => error.message);
  await expect.poll(() => terminal.running, { timeout: 20_000 }).toBe(true);
  await usage.stop();
  expect(await look).toMatch(/cancelled/);
  expect(terminal.running).toBe(false);
});
