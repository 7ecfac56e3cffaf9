import { existsSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatChanges } from "@zundra/protocol/records/chat-input";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { scriptedAgents, ScriptedRuntime } from "../../../tests/doubles/scripted-runtime.ts";
import { type TestWorkbench, testWorkbench } from "../../../tests/doubles/test-workbench.ts";
import { makeEngineRuntime } from "../agents/own-engine.ts";
import type { Eraser } from "./chat-remains.ts";

let agent: ScriptedRuntime;
let bench: TestWorkbench;
beforeEach(() => {
  agent = new ScriptedRuntime(() => new Promise(() => undefined));
  bench = testWorkbench(agent);
});
afterEach(() => bench.close());

test("a new chat has a folder of its own and everything set", () => {
  const chat = bench.workbench.chats.create();
  expect(chat).toMatchObject({
    agent: "zundra",
    model: "gemini-4-hydrogen",
    effort: "high",
    permission: "ask",
    scope: "scratch",
    module: "work",
    title: "New chat",
    cwd: expect.stringMatching(
      `/workspaces/\\d{4}-\\d\\d-\\d\\d-${chat.id.slice(0, 6)}$`,
    ) as string,
  });
});

test.each([
  [{ agent: "gpt" }, "Unsupported agent."],
  [{ agent: "codex" }, "Choose a model from the Codex account catalog."],
  [{ agent: "claude", model: "opus" }, "Choose an available"],
  [{ model: "gemini-4-hydrogen", effort: "ultra" }, "thinking level"],
  [{ permission: "all" }, "Choose"],
  [{ scope: "folder", cwd: "/nowhere" }, "folder"],
  [{ module: "play" }, "Unsupported workspace module."],
  [{ customAgent: "mine" }, "Choose an enabled custom main agent."],
])("refuses a chat with %o and leaves nothing", (options, refusal) => {
  const { chats, store } = bench.workbench;
  expect(() => chats.create(options as object)).toThrow(refusal);
  expect(store.summaries(true)).toEqual([]);
  expect(existsSync(`${bench.root}/workspaces`)).toBe(false);
});

test("an agent that the user has written leads new chats and others, as long as it is there", async () => {
  const program = { binary: "/engine", version: "1.5.9" };
  const ownEngine = {
    isSupported: true,
    mayUseGoogleAccount: false,
    probe: undefined,
    resolve: async () => program,
  };
  const { workbench, close } = testWorkbench(agent, { ownEngine });
  const { chats, settings, store, customizations } = workbench;
  const content = "---\nname: writer\ndescription: Writes.\n---\nText";
  const { revision } = customizations.save({ kind: "agents", name: "writer", content });
  const led = chats.create({ customAgent: "writer" });
  const other = chats.create();
  await settings.update(other.id, { customAgent: "writer" });
  expect([led, store.get(other.id)].map(({ customAgent }) => customAgent)).toEqual([
    "writer",
    "writer",
  ]);

  const refusal = "Choose an enabled custom main agent.";
  const codex = { agent: "codex", model: "gpt-5.5" } as const;
  expect(chats.create({ ...codex, customAgent: "writer" })).not.toHaveProperty("customAgent");
  const changed = settings.update(other.id, { agent: "claude", customAgent: "writer" });
  await expect(changed).rejects.toThrow(refusal);
  customizations.remove("agents", "writer", revision);
  expect(() => chats.create({ customAgent: "writer" })).toThrow(refusal);
  const engine = makeEngineRuntime({ options: { ...bench.options, ownEngine }, customizations });
  await expect(engine?.prepare(led)).rejects.toThrow("custom agent is unavailable");
  expect(await engine?.prepare(chats.create())).toEqual({ engineVersion: "1.5.9" });
  await close();
});

test("a change happens whole or not at all", async () => {
  const { chats, settings, store } = bench.workbench;
  const { id } = chats.create();
  const before = structuredClone(store.get(id));
  for (const [changes, refusal] of [
    [{ pinned: "yes", title: "x" }, "Invalid pin state."],
    [{ title: "x", model: "gpt" }, "supported"],
    [{ title: "x", model: 5 }, "Invalid chat settings."],
    [{ title: null }, "Invalid chat settings."],
    [{ archived: "yes" }, "Invalid chat settings."],
    [{ title: "x", agent: "codex" }, "Choose a Codex model when switching agents."],
    [{ title: "x", turnReaction: { turnId: "a", emoji: 1 } }, "Invalid turn reaction."],
  ] as [object, string][]) {
    await expect(settings.update(id, changes as ChatChanges)).rejects.toThrow(refusal);
  }
  expect(store.get(id)).toEqual(before);
  await settings.update(id, { title: ` ${"x".repeat(130)}`, scope: "folder", cwd: tmpdir() });
  expect(store.get(id)).toMatchObject({ title: "x".repeat(120), automaticTitle: false });
});

test("what is chosen while a turn runs is shown at once, and counts from the next one", async () => {
  const { chats, settings, store, turns } = bench.workbench;
  const { id } = chats.create();
  await turns.send(id, { text: "Hi" });
  await expect(settings.update(id, { cwd: tmpdir() })).rejects.toThrow("Stop");
  await settings.update(id, { permission: "full", effort: "low" });
  expect(chats.list()[0]).toMatchObject({ permission: "full", effort: "low" });
  expect(store.get(id)).toMatchObject({ permission: "ask", effort: "high" });

  const killed = bench.restart().workbench;
  expect(killed.chats.list()[0]).toMatchObject({ permission: "full", effort: "low" });
  expect(await killed.chats.open(id)).toMatchObject({ permission: "full", effort: "low" });
  await killed.ending.stop();

  agent.turns.get(id)?.end();
  await turns.running(id)?.ended;
  expect(store.get(id)).toMatchObject({ permission: "full", effort: "low" });
});

test("a chat goes with all that waits for it, but not while it works", async () => {
  const { chats, turns, queue, goalRunner, schedules, steering } = bench.workbench;
  const { id } = chats.create();
  expect(await chats.delete(chats.create().id, { onlyEmptyDraft: true })).toBe(true);
  await turns.send(id, { text: "Hi" });
  queue.enqueue({ chatId: id, text: "Next" });
  goalRunner.begin(id, { objective: "Done" });
  await expect(chats.delete(id)).rejects.toThrow("Stop this chat before deleting it.");
  await steering.interrupt(id);
  expect(await chats.delete(id, { onlyEmptyDraft: true })).toBe(false);
  await chats.delete(id);
  expect([queue.list(), goalRunner.list(), schedules.list(), chats.list(true)]).toEqual([
    [],
    [],
    [],
    [],
  ]);
  await expect(turns.send(id, { text: "Still there?" })).rejects.toThrow("Chat not found.");
});

test("what is left of a deleted chat is removed as soon as that works, also by the next start", async () => {
  const forget = vi.fn<Eraser>().mockRejectedValueOnce(new Error("Busy."));
  const makeAgents = () => ({ ...scriptedAgents(agent), forget });
  const first = testWorkbench(agent, { makeAgents });
  const { chats, remains, store } = first.workbench;
  const chat = chats.create();
  store.changed(Object.assign(chat, { threadId: "a" }));
  store.changed(Object.assign(chat, { threadId: "b" }));
  await chats.delete(chat.id);
  await remains.settled();
  expect(first.problems).toEqual([new Error("Busy.")]);

  const next = first.restart();
  await next.workbench.tidying.tidy();
  await next.workbench.tidying.tidy();
  const gone = [expect.objectContaining({ id: chat.id, sessions: ["a", "b"] })];
  expect(forget.mock.calls).toEqual([[gone], [gone]]);
  await next.close();
});

test("a chat's own folder goes with it, unless another chat works there or nobody was asked", async () => {
  const { chats, remains, store } = bench.workbench;
  const [alone, shared, draft] = [chats.create(), chats.create(), chats.create()];
  const copy = store.create({ scope: "scratch", cwd: shared.cwd });
  for (const { cwd = "" } of [alone, shared, draft]) writeFileSync(join(cwd, "made.txt"), "");
  const counted = [alone, shared, copy].map(({ id }) => chats.ownFiles(id));
  expect(await Promise.all(counted)).toEqual([1, 0, 0]);
  await chats.delete(alone.id);
  await chats.delete(shared.id);
  await chats.delete(draft.id, { onlyEmptyDraft: true });
  await remains.erase();
  const left = [alone, shared, draft].map(({ cwd = "" }) => existsSync(cwd));
  expect(left).toEqual([false, true, true]);
  expect(await chats.ownFiles(copy.id)).toBe(1);
});
