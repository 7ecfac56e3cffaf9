import { EventEmitter } from "node:events";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { expect, test, vi } from "vitest";
import type { ClaudeAgent, ClaudeInstallation } from "../claude/claude-agent.ts";
import type { CoreEngine } from "../provisioning/core-engine.ts";
import type { RuntimeDependencies } from "../provisioning/runtime-dependencies.ts";
import { testWorkbench } from "../../../tests/doubles/test-workbench.ts";
import type { AgentSurroundings } from "../workbench-options.ts";
import { Agents } from "./agents.ts";
import { AgentPreparation } from "./agent-preparation.ts";

const missing: ClaudeInstallation = {
  installed: false,
  allowed: false,
  version: null,
  detail: "Claude Code is not installed.",
};
const ready: ClaudeInstallation = { ...missing, installed: true, allowed: true, version: "2" };

function openPreparation(...found: ClaudeInstallation[]) {
  const dependencies = Object.assign(new EventEmitter(), {
    ensure: vi.fn<() => Promise<string>>(),
  });
  const core = Object.assign(new EventEmitter(), {
    snapshot: { version: "1", error: "" },
    start: () => new Promise<string>(() => {}),
    cancelPreparation: vi.fn<() => Promise<void>>(),
  });
  const events: WorkbenchEvent[] = [];
  const preparation = new AgentPreparation({
    dependencies: dependencies as unknown as RuntimeDependencies,
    core: core as unknown as CoreEngine,
    claude: { inspect: async () => found.shift() ?? missing } as ClaudeAgent,
    emit: (event) => events.push(event),
  });
  preparation.follow();
  return { preparation, dependencies, core, events };
}

test("Claude Code is fetched where it is missing, and never in the place of the user's own", async () => {
  const { signal } = new AbortController();
  const fetched = openPreparation(missing, ready);
  expect(await fetched.preparation.prepare("claude", signal)).toEqual({
    ready: true,
    version: "2",
  });
  expect(fetched.dependencies.ensure).toHaveBeenCalledOnce();
  // Other windows and devices hear that there is a new agent.
  expect(fetched.events).toEqual([{ type: "agents-updated" }]);

  const detail = "Version 1 has not been verified.";
  const kept = openPreparation({ ...missing, installed: true, installedSource: "local", detail });
  await expect(kept.preparation.prepare("claude", signal)).rejects.toThrow(detail);
  expect(kept.dependencies.ensure).not.toHaveBeenCalled();
});

test("the tool that two agents share is fetched until nobody waits for it any more", async () => {
  const { preparation, dependencies, core, events } = openPreparation();
  const [zundra, codex] = [new AbortController(), new AbortController()];
  const waiting = [
    preparation.prepare("zundra", zundra.signal),
    preparation.prepare("codex", codex.signal),
  ];
  dependencies.emit("progress", { agent: "codex", phase: "downloading", percent: 5 });
  expect(events.map((event) => "agent" in event && event.agent)).toEqual(["codex", "zundra"]);
  zundra.abort();
  await expect(waiting[0]).rejects.toMatchObject({ name: "AbortError" });
  expect(core.cancelPreparation).not.toHaveBeenCalled();
  codex.abort();
  await expect(waiting[1]).rejects.toMatchObject({ name: "AbortError" });
  expect(core.cancelPreparation).toHaveBeenCalledOnce();
});

test("whoever waits for the tool reads why it failed", async () => {
  const { preparation, core } = openPreparation();
  const error = "There is not enough free disk space to prepare this agent.";
  core.start = () => {
    core.snapshot.error = error;
    return Promise.reject(new Error("The required Codex engine is unavailable."));
  };
  const { signal } = new AbortController();
  await expect(preparation.prepare("zundra", signal)).rejects.toThrow(error);
});

test("a fetched tool is told as ready once it has been tried", () => {
  const { dependencies, core, events } = openPreparation();
  dependencies.emit("progress", { agent: "codex", phase: "ready" });
  core.emit("changed", { phase: "ready" });
  const phases = events.flatMap((event) =>
    event.type === "runtime-preparation" && event.agent === "zundra" ? [event.phase] : [],
  );
  expect(phases).toEqual(["preparing", "ready"]);
});

test("our own engine is fetched for Zundra alone, where it has a build", async () => {
  const found = [undefined, { binary: "/agy", version: "1.5.9" }];
  const ownEngine = {
    isSupported: true,
    mayUseGoogleAccount: false,
    probe: undefined,
    resolve: async () => found.shift(),
  };
  const ensure = vi.fn<(kind: string) => Promise<string>>().mockResolvedValue("/agy");
  const dependencies = Object.assign(new EventEmitter(), { ensure });
  const events: WorkbenchEvent[] = [];
  const preparation = new AgentPreparation({
    dependencies: dependencies as unknown as RuntimeDependencies,
    ownEngine,
    emit: (event) => events.push(event),
  });
  preparation.follow();
  const { signal } = new AbortController();
  expect(await preparation.prepare("zundra", signal)).toEqual({ ready: true, version: "1.5.9" });
  expect(ensure).toHaveBeenCalledWith("zundra-acp", signal);
  expect(events.splice(0)).toEqual([{ type: "agents-updated" }]);
  dependencies.emit("progress", { agent: "codex", phase: "downloading", percent: 5 });
  expect(events.map((event) => "agent" in event && event.agent)).toEqual(["codex"]);
});

const makeAgents = (surroundings: AgentSurroundings) => new Agents(surroundings);

test("a workbench that ends before the program listens to nothing that outlives it", async () => {
  const dependencies = new EventEmitter();
  const engines = { dependencies, getCoreBinary: () => "", templatePath: "" } as never;
  const cloud = { instructions: () => "" } as never;
  for (const [more, listeners] of [
    [{}, 1],
    [{ cloud }, 0],
  ] as const) {
    const bench = testWorkbench({} as never, { engines, makeAgents, ...more });
    expect(dependencies.listenerCount("progress")).toBe(listeners);
    dependencies.removeAllListeners();
    await bench.close();
  }
});
