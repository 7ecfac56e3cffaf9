import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AgentStatus } from "@zundra/protocol/records/agents";
import { MainProcess, settingsWith } from "../../../../tests/doubles/main-process.ts";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";
import { createWorkspaceController } from "../workspace-controller.ts";

beforeEach(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (name: string) => stored.get(name) ?? null,
    setItem: (name: string, value: string) => stored.set(name, value),
  });
});
afterEach(() => vi.unstubAllGlobals());

const agent = (id: AgentStatus["id"], fields: Partial<AgentStatus> = {}): AgentStatus => ({
  id,
  ready: true,
  available: true,
  canPrepare: false,
  installed: true,
  ...fields,
});

/** Codex and Claude have accounts of their own; Claude is signed out. */
async function openWithAgents(codex: Partial<AgentStatus> = { signedIn: true }) {
  const opened = await openPageStore();
  const { main, store } = opened;
  const agents = [agent("zundra"), agent("codex", codex), agent("claude", { signedIn: false })];
  const settings = { ...settingsWith(), agents };
  const gpt = { id: "gpt-6", supportedReasoningEfforts: [{ reasoningEffort: "low" }] };
  main.answer({ "settings:read": () => settings, "agents:models": () => [gpt] });
  await store.settings.refreshSettings();
  await settled();
  return { ...opened, settings };
}

test("a new chat begins with the first model of the chosen agent, and each model with its last effort", async () => {
  const { store } = await openWithAgents();
  const { agents, getSnapshot } = store;
  await agents.changeChat({ effort: "low" });
  await agents.setAgent("codex");
  expect(getSnapshot()).toMatchObject({
    agent: "codex",
    config: { model: "gpt-6", effort: "low" },
  });
  await agents.changeChat({ model: "gemini-4-neon" });
  expect(getSnapshot().config.effort).toBe("high");
  await agents.setAgent("zundra");
  await agents.changeChat({ model: "gemini-4-hydrogen" });
  expect(getSnapshot()).toMatchObject({
    agent: "zundra",
    config: { model: "gemini-4-hydrogen", effort: "low" },
  });
  expect(agents.manualModelEffort("gemini-4-neon")).toBe("high");
});

test("a new chat that keeps the agent of the open one has a model of that agent", async () => {
  const { program, store } = await openWithAgents();
  await store.agents.setAgent("codex");
  expect(store.getSnapshot().config.model).toBe("gpt-6");
  await store.chats.selectChat(program.chats.add({ title: "Tides", agent: "zundra" }).id);
  store.chats.newChat();
  const config = { model: "gemini-4-hydrogen" };
  expect(store.getSnapshot()).toMatchObject({ agent: "zundra", config });
});

test("another agent for an open chat shows at once, and is taken back when it can't be written", async () => {
  const { program, store } = await openWithAgents();
  const { id } = program.chats.add({ title: "Tides" });
  await store.chats.selectChat(id);
  program.next("chats:update", "refused");
  const choosing = store.agents.setAgent("codex");
  await settled();
  await choosing;
  expect(store.getSnapshot()).toMatchObject({ agent: "zundra", notice: { error: true } });
  await store.agents.setAgent("codex");
  expect(store.getSnapshot()).toMatchObject({ agent: "codex", chat: { model: "gpt-6" } });
  expect(program.chats.get(id)).toMatchObject({ agent: "codex", model: "gpt-6", effort: "low" });
});

test("planning and workflows exclude each other", async () => {
  const { store } = await openWithAgents();
  store.agents.setWorkflowMode("goal");
  await store.agents.changeChat({ executionMode: "plan" });
  expect(store.getSnapshot().workflowMode).toBeNull();
  store.agents.setWorkflowMode("review");
  expect(store.getSnapshot()).toMatchObject({
    workflowMode: "review",
    config: { executionMode: "default" },
  });
});

test("an agent is prepared until the user gives up, whatever still comes", async () => {
  const { main, program, store } = await openWithAgents();
  let finish: (() => void) | undefined;
  main.answer({
    "agents:prepare": () =>
      new Promise((resolve) => (finish = () => resolve({ ready: true, version: null }))),
    "agents:cancel-preparation": () => undefined,
  });
  const phase = () => store.getSnapshot().runtimePreparations.codex;
  const preparing = store.agents.prepareAgent("codex");
  program.tell({ type: "runtime-preparation", agent: "codex", phase: "downloading", percent: 5 });
  await settled();
  expect(store.getSnapshot().runtimePreparationDetails.codex).toMatchObject({ percent: 5 });
  await store.agents.cancelPreparation("codex");
  program.tell({ type: "runtime-preparation", agent: "codex", phase: "downloading" });
  finish?.();
  expect([await preparing, phase()]).toEqual([false, "cancelled"]);

  const full = "There is not enough free disk space to prepare this agent.";
  const offline = "The official agent archive could not be downloaded.";
  for (const [error, told] of [
    [full, full],
    [offline, "feedback.network.body"],
  ]) {
    main.answer({ "agents:prepare": () => Promise.reject(new Error(error)) });
    expect([await store.agents.prepareAgent("codex"), phase()]).toEqual([false, "failed"]);
    expect(store.getSnapshot().runtimePreparationDetails.codex?.error).toEqual(told);
  }
});

test("an account is connected once, and known as connected when its agent says so", async () => {
  const { main, store, settings } = await openWithAgents({ signedIn: false });
  main.answer({ "account:connect": () => true });
  const phase = () => store.getSnapshot().accountConnections.codex?.phase;
  await Promise.all([
    store.agents.connectNativeAccount("codex"),
    store.agents.connectNativeAccount("codex"),
  ]);
  expect(main.howOften("account:connect")).toBe(1);
  expect([phase(), store.getSnapshot().notice?.kind]).toEqual(["signing-in", "codex-sign-in"]);
  main.answer({
    "settings:read": () => ({ ...settings, agents: [agent("codex", { signedIn: true })] }),
  });
  await main.tell("workbench:event", { type: "account-updated", agent: "codex" });
  await settled();
  expect([phase(), store.getSnapshot().notice]).toEqual(["connected", null]);
  expect(store.getSnapshot().settings.agentModels?.codex).toHaveLength(1);
});

test("a permission that was chosen holds for all that is still to be sent, in new windows too", async () => {
  const { program, store } = await openPageStore();
  const { id } = program.chats.add({ title: "Tides" });
  await store.agents.changeChat({ permission: "full" });
  store.composer.setDraft("Build it");
  await store.chats.selectChat(id);
  await store.agents.changeChat({ permission: "ask" });
  program.next("chats:update", "refused");
  await store.agents.changeChat({ permission: "full" });
  store.chats.stepNavigation(-1);
  const config = { permission: "ask" };
  expect(store.getSnapshot()).toMatchObject({ draft: "Build it", config });

  const main = new MainProcess();
  program.openWindow(main);
  const other = createWorkspaceController(main.pageApi());
  await other.boot();
  expect(other.getSnapshot()).toMatchObject({ draft: "", config });
});
