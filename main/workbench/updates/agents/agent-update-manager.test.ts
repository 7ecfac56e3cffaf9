import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import type { AgentUpdateOperation } from "@zundra/protocol/records/updates";
import { expect, test, vi } from "vitest";
import { ManualClock } from "../../../../tests/doubles/manual-clock.ts";
import { AgentUpdateManager, type AgentUpdateOptions } from "./agent-update-manager.ts";
import { Inspection } from "./inspection.ts";
import { UnfinishedUpdates } from "./unfinished-updates.ts";
import { installedByNpm, type npmTricks } from "./testing/scripted-npm.ts";

function managerFor(trick?: keyof typeof npmTricks, options: Partial<AgentUpdateOptions> = {}) {
  const npm = installedByNpm(trick);
  execFileSync(npm.npm, ["install", "--global", "--prefix", npm.prefix, "@openai/codex@1.0.0"]);
  npm.setTrick();
  const beforeUpdate = vi.fn<() => Promise<void>>(async () => {});
  const afterUpdate = vi.fn<() => Promise<void>>(async () => {});
  const manager = new AgentUpdateManager({
    inspection: new Inspection({
      appRoot: join(npm.home, "program"),
      home: npm.home,
      searchPath: `${join(npm.prefix, "bin")}:/usr/bin:/bin`,
      homebrewPrefixes: [],
      codexEngine: () => ({ installed: true }),
      ownEngine: async () => undefined,
    }),
    unfinished: new UnfinishedUpdates(join(npm.home, "unfinished.json"), () => {}),
    home: npm.home,
    busyWith: async () => null,
    resting: () => [],
    downloadInPlaceOf: async () => undefined,
    latest: async ({ origin }) => (origin.source === "npm" ? "1.1.0" : null),
    openAddress: async () => {},
    beforeUpdate,
    afterUpdate,
    ...options,
  });
  const update = async (): Promise<AgentUpdateOperation> => {
    const { planId } = await manager.plan("codex-cli");
    manager.execute(planId);
    return ended(manager);
  };
  return { manager, npm, update, beforeUpdate, afterUpdate };
}

async function ended(manager: AgentUpdateManager): Promise<AgentUpdateOperation> {
  for (;;) {
    const [operation] = (await once(manager, "progress")) as [AgentUpdateOperation];
    if (operation.complete) return operation;
  }
}

test("a tool is updated by the npm that has installed it, as the plan showed", async () => {
  const { manager, npm, update, afterUpdate } = managerFor();
  expect(await manager.check("codex-cli")).toMatchObject({
    version: "1.0.0",
    latest: "1.1.0",
    updateAvailable: true,
    action: "update",
    sourceLabel: "npm",
    canUpdate: true,
  });
  expect(await update()).toMatchObject({
    state: "updated",
    fromVersion: "1.0.0",
    toVersion: "1.1.0",
    compatibility: "verification-needed",
    message:
      "Codex CLI is now on version 1.1.0. Gemini integration stays paused until this exact version is verified.",
  });
  expect(npm.orders().at(-1)).toBe(`install --global --prefix ${npm.prefix} @openai/codex@1.1.0`);
  expect(afterUpdate).toHaveBeenCalledWith("codex-cli", "1.1.0");
});

test.each([
  [
    "fails",
    "failed",
    "The update could not be downloaded. Check your connection and try again.",
    "1.0.0",
  ],
  [
    "floods",
    "failed",
    "The update did not finish. Check the installed version or open the official instructions before trying again.",
    "1.0.0",
  ],
  [
    "lies",
    "updated",
    "Codex CLI is now on version 9.9.9. Gemini integration stays paused until this exact version is verified.",
    "9.9.9",
  ],
] as const)(
  "after an npm that %s, the update has %s and a tool is there",
  async (trick, state, message, toVersion) => {
    const { update } = managerFor(trick);
    expect(await update()).toMatchObject({ state, message, toVersion });
  },
);

test("an update that is cancelled half-way leaves the old version", async () => {
  const { manager, npm } = managerFor("hangs");
  const { planId } = await manager.plan("codex-cli");
  const { operationId } = manager.execute(planId);
  await expect.poll(npm.isHanging, { timeout: 20_000 }).toBe(true);
  await manager.cancel(operationId);
  expect(manager.status()).toMatchObject([{ state: "cancelled", toVersion: "1.0.0" }]);
  expect(execFileSync(npm.codex).toString()).toBe("codex-cli 1.0.0\n");
});

test("nothing is updated that has changed since the plan, or is in use", async () => {
  const { manager, npm, beforeUpdate, update } = managerFor("nothing", {
    busyWith: async () => busy,
  });
  let busy: string | null = null;
  const plan = await manager.plan("codex-cli");
  execFileSync("touch", [npm.codex]);
  manager.execute(plan.planId);
  expect(await ended(manager)).toMatchObject({
    state: "blocked",
    message:
      "The installation changed after this update check. Check its version again before continuing.",
  });
  busy = "A chat works with it.";
  expect(await update()).toMatchObject({ state: "blocked", message: busy });
  expect(beforeUpdate).not.toHaveBeenCalled();
});

test("a plan serves once, for a quarter of an hour, and not while the program ends", async () => {
  const clock = new ManualClock();
  const { manager } = managerFor("nothing", { clock });
  const used = await manager.plan("bundled-codex");
  manager.execute(used.planId);
  expect(await ended(manager)).toMatchObject({ state: "blocked" });
  expect(() => manager.execute(used.planId)).toThrow("Check for updates again before continuing.");
  const late = await manager.plan("bundled-codex");
  await clock.pass(15 * 60_000 + 1);
  expect(() => manager.execute(late.planId)).toThrow("This update check has expired.");
  await manager.stop();
  expect(() => manager.execute(late.planId)).toThrow("Agent updates are stopping.");
  await expect(manager.check("../codex")).rejects.toThrow("Choose an available agent.");
});

test("an update that waits for its turn ends with the program", async () => {
  const { manager, npm } = managerFor("nothing", {
    beforeUpdate: (_target, signal) =>
      new Promise((_resolve, reject) => {
        signal.addEventListener("abort", () => reject(new Error("It was called off.")));
        void manager.stop();
      }),
  });
  const { planId } = await manager.plan("codex-cli");
  manager.execute(planId);
  expect(await ended(manager)).toMatchObject({ state: "cancelled" });
  expect(npm.orders()).toHaveLength(1);
});
