import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test as inTurn, vi } from "vitest";
import { engineWorkbench } from "../engine-workbench.ts";

/** They mostly wait for their agents, which they do side by side. */
const test = inTurn.concurrent;

test("an attached document reaches the model, whose key the engine never has", async (context) => {
  const bench = await engineWorkbench(context);
  const { engine, gemini, workbench, folder } = bench;
  const { id } = bench.chat();
  const path = join(folder, "plan.pdf");
  writeFileSync(path, "%PDF-1.7 the plan");
  const attachments = await workbench.files.attachments.attach(id, [path]);
  gemini.script("Read the plan", [{ text: "It is short." }]);
  const ended = bench.ending(id);
  await workbench.turns.send(id, { text: "Read the plan", attachments });
  expect(await ended).toMatchObject({
    status: "completed",
    usage: { reported: { tokenScope: "whole-tree" } },
  });

  const data = Buffer.from("%PDF-1.7 the plan").toString("base64");
  const inlineData = { mimeType: "application/pdf", data };
  const contents = gemini.contentRequests().flatMap((request) => request.contents ?? []);
  expect(contents.flatMap(({ parts }) => parts)).toContainEqual({ inlineData });
  const [start] = engine.record("start").filter((entry) => entry.environment);
  expect(JSON.stringify(start)).not.toContain(gemini.key);
  expect(engine.faults()).toEqual([]);
});

test("the model reads the whole of what the engine has shortened, and the agent its own notes of it", async (context) => {
  const bench = await engineWorkbench(context, { version: "1.5.27" });
  const { engine, gemini, folder } = bench;
  const text = Array.from({ length: 2000 }, (_, line) => `line ${line}`).join("\n");
  writeFileSync(join(folder, "long.txt"), text);
  const read = { name: "read_file", args: { AbsolutePath: join(folder, "long.txt") } };
  gemini.script("Read it", [{ calls: [read] }, { text: "It is long." }]);
  const { id } = bench.chat();
  await bench.take(id, "Read it");
  const seen = gemini.contentRequests().flatMap(({ contents = [] }) => contents);
  const results = seen.flatMap(({ parts = [] }) => parts.map((part) => part.functionResponse));
  expect(results).toContainEqual(expect.objectContaining({ response: { output: text } }));

  // Nobody is asked for that.
  const notes = "{brain}/.system_generated/steps/2/output.txt";
  const again = { AbsolutePath: notes, StartLine: 1, EndLine: 2, ByteOffset: 9000 };
  gemini.script("Look again", [{ calls: [{ name: "view_file", args: again }] }, { text: "Yes." }]);
  const { status, items } = await bench.take(id, "Look again");
  expect(status).toBe("completed");
  expect(items.find(({ tool }) => tool === "view_file")).toMatchObject({
    status: "completed",
    internalToolOutput: { step: 2 },
    result: { content: [{ text: "line 0\nline 1" }] },
  });

  // What is written down says something else now than the model was told.
  engine.strike({ name: "outputChanges" });
  gemini.script("Read it anew", [{ calls: [read] }, { text: "It is long." }]);
  await bench.take(bench.chat({ permission: "full" }).id, "Read it anew");
  const last = JSON.stringify(gemini.contentRequests().at(-1));
  expect(last).toContain("The tool's output was truncated");
  expect(last).not.toContain("line 1000");
  expect(engine.faults()).toEqual([]);
});

test("only the engine's own process is served, whatever else knows its address and key", async (context) => {
  const bench = await engineWorkbench(context);
  const { engine } = bench;
  const cases: [luck: string, end: unknown][] = [
    ["childCalls", "completed"],
    ["tooMany", "completed"],
    ["hangsUp", "completed"],
    ["wrongKey", "failed"],
    ["wrongPath", "failed"],
  ];
  for (const [name, end] of cases) {
    engine.strike({ name });
    const { status } = await bench.take(bench.chat().id, "Hello");
    expect([name, status]).toEqual([name, end]);
  }
  expect(engine.record("child-call")).toMatchObject([{ status: 403 }]);
  expect(engine.faults()).toEqual([]);
});

test("the engine may have another process ask for it, if that is surely its own", async (context) => {
  const bench = await engineWorkbench(context, { version: "1.5.27" });
  const { engine } = bench;
  expect(await bench.take(bench.chat().id, "Hello")).toMatchObject({ status: "completed" });
  const [worker] = engine.record("worker");
  expect(engine.record("model").every(({ pid }) => pid === worker?.pid)).toBe(true);
  for (const name of ["noWorker", "twoWorkers"]) {
    engine.strike({ name });
    const turn = bench.take(bench.chat().id, "Hello");
    await expect(turn).rejects.toThrow("could not verify its private ACP session worker");
  }
  engine.strike({ name: "foreignWorker" });
  expect(await bench.take(bench.chat().id, "Hello")).toMatchObject({ status: "completed" });

  // Nobody answers any more, but the user can still end it.
  engine.strike({ name: "workerDies" });
  const { id } = bench.chat();
  const ended = bench.take(id, "Hello");
  await vi.waitUntil(() => engine.record("luck").some((luck) => luck.name === "workerDies"), {
    timeout: 20_000,
  });
  await bench.workbench.turns.stop(id);
  expect(await ended).toMatchObject({ status: "interrupted" });
  expect(engine.faults()).toEqual([]);
});
