import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, type TestContext, test } from "vitest";
import { resolveZundraTerminalHelper } from "../../main/workbench/engine/terminal/terminal-helper.ts";
import { TerminalProcess } from "../../main/workbench/engine/terminal/terminal-process.ts";
import {
  type TerminalEvent,
  ZundraTerminalRuntime,
} from "../../main/workbench/engine/terminal/terminal-runtime.ts";
import { AccountUsage } from "../../main/workbench/google/usage/account-usage.ts";
import { connectedSubscription } from "../doubles/google-subscription.ts";

async function open(context: TestContext) {
  const surroundings = await connectedSubscription(context);
  const { root, engine, account } = surroundings;
  const terminal = new ZundraTerminalRuntime({
    root,
    helper: () => resolveZundraTerminalHelper({ isDevelopment: true }),
    engine,
    paying: { getKey: () => "key" },
  });
  context.onTestFinished(() => terminal.stopAll());
  return { ...surroundings, terminal, usage: new AccountUsage({ account, terminal, engine }) };
}

// Each test has an account and an engine of its own.
describe.concurrent("the engine's own interface", () => {
  test("one session a service, which others can't reach, and whose output waits for its reader", async (context) => {
    const { expect } = context;
    const { root, terminal, double } = await open(context);
    double.strike({ name: "terminalFlood" });
    const told: TerminalEvent[] = [];
    terminal.on("event", (event) => told.push(event));
    const bytes = () =>
      told.reduce(
        (sum, event) => sum + ("data" in event ? Buffer.byteLength(event.data, "base64") : 0),
        0,
      );
    const input = {
      source: "google-api",
      cwd: root,
      permission: "ask",
      initialPrompt: "/usage",
      // Its first screens are done, and the flood begins.
      async prepareProfile(home: string) {
        writeFileSync(join(home, ".gemini/antigravity-cli/answered.json"), "{}");
      },
    } as const;

    const { id, billingSource } = await terminal.start(1, input);
    expect(billingSource).toBe("google-api");
    expect(readdirSync(root)).toContain("zundra-terminal-active.json");
    await expect(terminal.start(2, input)).rejects.toThrow("already running");
    await expect(terminal.stop(2, id)).rejects.toThrow("belongs to a different window");
    expect(() => terminal.write(2, id, "x")).toThrow("no longer available");
    expect(() => terminal.write(1, id, "x".repeat(262_145))).toThrow("Invalid terminal input.");

    await expect.poll(bytes, { timeout: 20_000 }).toBeGreaterThanOrEqual(1_048_576);
    const held = bytes();
    await new Promise((resolve) => setTimeout(resolve, 300));
    expect(bytes()).toBe(held);
    terminal.acknowledge(1, id, held);
    await expect.poll(bytes, { timeout: 20_000 }).toBeGreaterThan(held);

    await terminal.stopApi();
    expect(told.at(-1)).toMatchObject({ type: "exit", id });
    expect(terminal.running).toBe(false);
    expect(readdirSync(root)).not.toContain("zundra-terminal-active.json");
  });

  test("the plan's quotas are read past the first screens, and kept for a while", async (context) => {
    const { expect } = context;
    const { usage, terminal, account, double, root } = await open(context);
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

  test("a stop ends a look that a sign-in holds up, and the next one works", async (context) => {
    const { expect } = context;
    const { usage, terminal, double } = await open(context);
    double.strike({ name: "signInScreen", always: true });
    const look = usage.read({ force: true }).catch((error: Error) => error.message);
    await expect.poll(() => terminal.running, { timeout: 20_000 }).toBe(true);
    await usage.stop();
    expect(await look).toMatch(/cancelled/);
    expect(terminal.running).toBe(false);
  });

  test("a command whose output nobody takes can still be typed to, and be stopped", async ({
    expect,
    onTestFinished,
  }) => {
    const cwd = mkdtempSync(join(tmpdir(), "zundra-terminal-"));
    onTestFinished(() => rmSync(cwd, { recursive: true, force: true }));
    let shown = 0;
    const terminal = new TerminalProcess({
      helper: resolveZundraTerminalHelper({ isDevelopment: true })!,
      binary: "/bin/sh",
      args: ["-c", "trap '' HUP TERM; yes & read line; echo $line > heard; wait"],
      cwd,
      env: { PATH: "/usr/bin:/bin" },
      onOutput: ({ length }) => (shown += length),
    });
    await expect.poll(() => shown).toBeGreaterThanOrEqual(1_048_576);
    terminal.write("Enough!\n", false);
    const heard = join(cwd, "heard");
    await expect.poll(() => existsSync(heard) && readFileSync(heard, "utf8")).toBe("Enough!\n");
    await terminal.stop();
    expect(await terminal.ended).toBe(137);
  });
});
