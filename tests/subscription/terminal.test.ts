import { readdirSync } from "node:fs";
import { expect, onTestFinished, test } from "vitest";
import { resolveZundraTerminalHelper } from "../../main/workbench/engine/terminal/terminal-helper.ts";
import {
  type TerminalEvent,
  ZundraTerminalRuntime,
} from "../../main/workbench/engine/terminal/terminal-runtime.ts";
import { connectedSubscription } from "../doubles/google-subscription.ts";

test("one session a service, which others can't reach, and whose output waits for its reader", async () => {
  const { root, engine, double } = await connectedSubscription();
  double.strike({ name: "terminalFlood" });
  const terminal = new ZundraTerminalRuntime({
    root,
    helper: () => resolveZundraTerminalHelper({ isDevelopment: true }),
    engine,
    paying: { getKey: () => "key" },
  });
  onTestFinished(() => terminal.stopAll());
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
  } as const;

  const { id, billingSource } = await terminal.start(1, input);
  expect(billingSource).toBe("google-api");
  expect(readdirSync(root)).toContain("zundra-terminal-active.json");
  await expect(terminal.start(2, input)).rejects.toThrow("already running");
  await expect(terminal.stop(2, id)).rejects.toThrow("belongs to a different window");
  expect(() => terminal.write(2, id, "x")).toThrow("no longer available");
  expect(() => terminal.write(1, id, "x".repeat(262_145))).toThrow("Invalid terminal input.");

  // Past the first screens the flood begins.
  await expect.poll(bytes, { timeout: 20_000 }).toBeGreaterThan(0);
  terminal.resize(1, id, 110, 36);
  for (const key of ["\r", "\r", "\u001b[B", "\u001b[B", "\r"]) {
    terminal.write(1, id, key);
    await new Promise((resolve) => setTimeout(resolve, 150));
  }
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
