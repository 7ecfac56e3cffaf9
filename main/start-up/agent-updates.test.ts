import { execFileSync } from "node:child_process";
import { EventEmitter } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { OpenWindows } from "../open-windows.ts";
import { ProgramLife } from "../program-life.ts";
import { ToolReplacements } from "../workbench/provisioning/tool-replacements.ts";
import { installedByNpm } from "../workbench/updates/agents/testing/scripted-npm.ts";
import { type AgentUpdatesStart, openAgentUpdates } from "./agent-updates.ts";

/** The program with one chat, and a Codex 1.0.0 and an engine of the user's. */
function openRoom() {
  const npm = installedByNpm();
  const programs = join(npm.home, ".local/bin");
  mkdirSync(programs, { recursive: true });
  writeFileSync(join(programs, "agy"), "#!/bin/sh\necho 1.5.9\n", { mode: 0o755 });
  vi.stubEnv("HOME", npm.home);
  execFileSync(npm.npm, ["install", "--global", "--prefix", npm.prefix, "@openai/codex@1.0.0"]);
  vi.stubEnv("PATH", `${join(npm.prefix, "bin")}:/usr/bin:/bin`);
  vi.stubGlobal("fetch", async () => Response.json({ version: "1.1.0" }));
  onTestFinished(() => void vi.unstubAllEnvs().unstubAllGlobals());
  const chat = { id: "1", agent: "zundra", isBusy: true };
  const core = {
    snapshot: { phase: "ready", installedSource: "local" },
    inspectInstalled: async () => {},
    start: vi.fn<() => Promise<void>>(async () => {}),
  };
  const replacements = new ToolReplacements();
  const rest = vi.fn<() => Promise<boolean>>(async () => true);
  const engine: { status?: { installedSource: string } } = {};
  const work = {
    workbench: {
      events: new EventEmitter(),
      turns: { isBusy: () => chat.isBusy, isAnyBusy: true },
      store: { summaries: () => [chat] },
    },
    agents: {
      core,
      ownEngine: async () => engine.status,
      restCodex: rest,
      restingCodex: () => [],
      missingBytes: () => 165_000_000,
    },
    replacements,
  } as unknown as AgentUpdatesStart["work"];
  const life = new ProgramLife();
  const release = vi.fn<(id: string) => Promise<void>>(async () => {});
  const room = openAgentUpdates({
    shell: fakeShell().shell,
    home: npm.home,
    onProblem: () => {},
    life,
    windows: new OpenWindows(),
    work,
    outsideApps: { release },
    hasTerminals: () => false,
    verifyRuntime: async () => {},
  });
  const [operations] = room.operations;
  const ask = operations as unknown as Record<
    string,
    (page: unknown, id?: string) => Promise<unknown>
  >;
  const check = (id = "codex-cli") => ask["agent-updates:check"]!(undefined, id);
  return { room, chat, core, engine, replacements, rest, life, release, ask, check };
}

test("a tool waits for the chats that it serves, also for those of the program's own agent", async () => {
  const { chat, core, engine, check } = openRoom();
  expect(await check()).toMatchObject({
    canUpdate: false,
    message: "Finish or stop this agent's running tasks in Zundra before updating.",
  });
  expect(await check("antigravity-cli")).toMatchObject({ action: "update", canUpdate: true });
  engine.status = { installedSource: "local" };
  expect(await check("antigravity-cli")).toMatchObject({ canUpdate: false });
  expect(await check()).toMatchObject({ canUpdate: true });
  delete engine.status;
  core.snapshot.installedSource = "private";
  expect(await check()).toMatchObject({ canUpdate: true });
  chat.agent = "codex";
  expect(await check()).toMatchObject({ canUpdate: false });
  chat.isBusy = false;
  expect(await check()).toMatchObject({ canUpdate: true });
});

test("an update frees the tool in its turn, and a program that ends doesn't wait for it", async () => {
  const { room, chat, life, release, ask } = openRoom();
  chat.isBusy = false;
  const plan = await ask["agent-updates:plan"]!(undefined, "codex-cli");
  const { planId } = plan as { planId: string };
  await life.serialize(async () => {
    void ask["agent-updates:execute"]!(undefined, planId);
    expect(room.isUpdating("codex-app")).toBe(true);
    expect(room.isUpdating("claude-code-cli")).toBe(false);
    // It waits behind us now.
    await vi.waitFor(() => expect(room.isAnyRunning()).toBe(true), 20_000);
    await room.service.stop();
  });
  expect(room.isAnyRunning()).toBe(false);
  expect(release).not.toHaveBeenCalled();
});

test("while a tool is updated its chats wait, and nothing is fetched for them unasked", async () => {
  const { chat, core, replacements, rest, ask } = openRoom();
  chat.isBusy = false;
  const plan = await ask["agent-updates:plan"]!(undefined, "codex-cli");
  expect(plan).toMatchObject({ isSupported: false, downloadBytes: 165_000_000 });
  let wasWaiting = false;
  rest.mockImplementation(async () => {
    wasWaiting = replacements.ended("codex") !== undefined;
    // A message that comes now waits, too, and holds up nobody.
    chat.isBusy = true;
    return true;
  });
  core.inspectInstalled = async () => void (core.snapshot.phase = "not-installed");
  const { operationId } = (await ask["agent-updates:execute"]!(
    undefined,
    (plan as { planId: string }).planId,
  )) as { operationId: string };
  const state = async () => await ask["agent-updates:status"]!(undefined, operationId);
  await expect.poll(state, { timeout: 20_000 }).toMatchObject({ state: "updated" });
  expect(wasWaiting).toBe(true);
  expect(replacements.ended("codex")).toBeUndefined();
  expect(core.start).not.toHaveBeenCalled();
});
