import { expect, test as inTurn, vi } from "vitest";
import type { BadLuck } from "../doubles/engine/engine-double.ts";
import { privateMark } from "../doubles/engine/program/record.ts";
import { engineWorkbench } from "../engine-workbench.ts";

/** They mostly wait for their agents, which they do side by side. */
const test = inTurn.concurrent;

const search = { name: "search_web", args: { query: "beans" } };
const found = { structuredContent: { query: "beans" } };
const late = { name: "noResult", at: "search_web" };

/** What goes wrong, and what is known of a search in the end. */
const cases: [name: string, luck: BadLuck[], known: object][] = [
  ["a port of somebody else", [{ name: "foreignPort" }], { result: found }],
  ["a service that nobody finds", [{ name: "ninthPort" }], { result: found }],
  ["a result that nobody has written down", [late], {}],
  ["a result twice in the database", [{ name: "twoResults" }], { result: found }],
  ["a damaged database", [{ name: "badRow" }], { result: found }],
  ["a locked database", [{ name: "lockedDatabase" }], { result: found }],
  ["answers without limit", [{ name: "longReply", always: true }], { result: found }],
  ["a service that fails", [{ name: "serviceFails", always: true }], { result: found }],
  [
    "nobody who knows it",
    [{ name: "serviceFails", always: true }, late],
    { resultRecoveryError: true },
  ],
];

test.for(cases)(
  "with %s a search ends, and has its result where somebody can tell it",
  async ([, luck, expected], context) => {
    const bench = await engineWorkbench(context, { version: "1.5.9" });
    const { engine, gemini } = bench;
    gemini.script("Search", [{ calls: [search] }, { text: "Done." }]);
    engine.strike(...luck);
    const { status, items } = await bench.take(bench.chat({ permission: "full" }).id, "Search");
    expect(status).toBe("completed");
    const item = items.find(({ tool }) => tool === "search_web");
    expect(item).toMatchObject({ status: "completed", ...expected });
    expect(JSON.stringify([bench.events, bench.problems])).not.toContain(privateMark);
    expect(engine.faults()).toEqual([]);
  },
);

const waits = "until [ -e rain ]; do sleep 0.05; done";

test.for<[luck: string, action: string, end: string]>([
  ["strayLog", "output", "The task log is outside its private runtime."],
  ["otherTask", "output", "The background task changed. Refresh the task list."],
  ["stuckTask", "stop", "inProgress"],
])(
  "a command is only read and stopped where it is surely the one that is meant: %s",
  async ([name, action, end], context) => {
    const bench = await engineWorkbench(context, { version: "1.5.27" });
    const { engine, gemini, workbench } = bench;
    const call = { name: "run_command", args: { CommandLine: waits, Background: true } };
    gemini.script("Wait", [{ calls: [call] }, { text: "It waits." }]);
    engine.strike({ name });
    const { id } = bench.chat({ permission: "full" });
    const ended = bench.take(id, "Wait");
    const { taskId = "" } = await vi.waitUntil(
      () => workbench.store.get(id).turns[0]?.items.find(({ type }) => type === "backgroundTask"),
      { timeout: 20_000 },
    );
    const report = workbench.tasks.background(id, taskId, action);
    const told = await report.then(
      ({ status }) => status,
      (error: Error) => error.message,
    );
    expect(told).toBe(end);
    await workbench.turns.stop(id);
    expect(await ended).toMatchObject({ status: "interrupted" });
    expect(engine.faults()).toEqual([]);
  },
);

const unreadable = "Zundra could not refresh this worker's full history.";

test.for<[luck: string, problem: string | undefined]>([
  ["badEnvelope", undefined],
  ["noEnd", undefined],
  ["foreignRoot", unreadable],
])(
  "helpers end with their turn, whatever the engine's records say of them: %s",
  async ([name, inspectionError], context) => {
    const bench = await engineWorkbench(context, { version: "1.5.27" });
    const { engine, gemini } = bench;
    const args = { TypeName: "research", Role: "Scout", Prompt: "Look around", Background: true };
    gemini.script("Delegate", [
      { calls: [{ name: "invoke_subagent", args }] },
      { text: "It is at work." },
    ]);
    gemini.script("Look around", [{ text: "Nothing." }]);
    engine.strike({ name, always: inspectionError !== undefined });
    const { status, items } = await bench.take(bench.chat({ permission: "full" }).id, "Delegate");
    const helper = items.find(({ type }) => type === "collaborationAgent");
    expect([status, helper?.status, helper?.inspectionError]).toEqual([
      "completed",
      "completed",
      inspectionError,
    ]);
    expect(engine.faults()).toEqual([]);
  },
);
