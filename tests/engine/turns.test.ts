import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test as inTurn, vi } from "vitest";
import { engineWorkbench } from "../engine-workbench.ts";

/** They mostly wait for their agents, which they do side by side. */
const test = inTurn.concurrent;

test("what the agent makes for the user is asked for, and found, by its place in the project", async (context) => {
  const bench = await engineWorkbench(context);
  const file = "{brain}/report.md";
  bench.gemini.script("Make a report", [
    { calls: [{ name: "write_file", args: { TargetFile: file, CodeContent: "# Report\n" } }] },
    { calls: [{ name: "read_file", args: { AbsolutePath: file } }] },
    { text: "It is written." },
  ]);
  const ended = bench.take(bench.chat({ permission: "ask" }).id, "Make a report");
  const { id, params } = await bench.asked();
  const place = join(bench.folder, "report.md");
  expect(params).toMatchObject({ input: { TargetFile: place }, changes: [{ path: place }] });
  expect(readdirSync(bench.folder)).toEqual([]);
  await bench.workbench.requests.answer(id, { decision: "accept" });
  const { status, items, checkpoint } = await ended;
  expect(status).toBe("completed");
  // So it can be taken back.
  expect(checkpoint?.files.map(({ path }) => path)).toEqual([place]);
  expect(items.find(({ type }) => type === "fileChange")).toMatchObject({
    changes: [{ path: place, kind: "add" }],
  });
  expect(readdirSync(bench.folder)).toEqual(["report.md"]);
  expect(bench.engine.faults()).toEqual([]);
});

const invoke = (Role: string, Prompt: string) => ({
  name: "invoke_subagent",
  args: { TypeName: "research", Role, Prompt, Background: true },
});

test("each helper is one entry, with its name and its steps, until it has ended", async (context) => {
  const bench = await engineWorkbench(context);
  bench.gemini.script("Delegate", [
    { calls: [invoke("Scout", "Look around"), invoke("Reader", "Read the page")] },
    { text: "They are at work." },
  ]);
  const look = { name: "list_dir", args: { DirectoryPath: "." } };
  bench.gemini.script("Look around", [{ calls: [look] }, { text: "Nothing here." }]);
  const read = { name: "read_url_content", args: { Url: "https://example.com/" } };
  bench.gemini.script("Read the page", [{ calls: [read] }, { text: "It is short." }]);
  const { items } = await bench.take(bench.chat({ permission: "full" }).id, "Delegate");
  expect(items.filter(({ type }) => type === "collaborationAgent")).toMatchObject([
    { name: "Scout", status: "completed", items: [{ tool: "list_dir" }] },
    { name: "Reader", status: "completed", items: [{ tool: "read_url_content" }] },
  ]);
  expect(bench.engine.faults()).toEqual([]);
});

test("a memory that is lost can't be shortened, and the next message brings it back", async (context) => {
  const bench = await engineWorkbench(context);
  const { id } = bench.chat();
  await bench.take(id, "Hello");
  rmSync(join(bench.root, "runtime/zundra/acp"), { recursive: true });
  const shortened = bench.take(id, "/compact");
  await expect(shortened).rejects.toThrow("Send a message with Zundra before compacting");
  expect(await bench.take(id, "And now?")).toMatchObject({ status: "completed", handoff: {} });
  expect(JSON.stringify(bench.gemini.contentRequests().at(-1))).toContain("Hello");
  expect(bench.engine.faults()).toEqual([]);
});

test("the engine answers beside a chat, and keeps nothing of it", async (context) => {
  const bench = await engineWorkbench(context);
  bench.gemini.script("How late is it?", [{ text: "Late." }]);
  const runtime = bench.workbench.agents.runtimeFor(bench.chat());
  const model = { model: "gemini-4-hydrogen", effort: "medium", nativeAccount: false };
  const question = { ...model, cwd: bench.folder, prompt: "How late is it?" };
  const { signal } = new AbortController();
  const hear = vi.fn<(text: string) => void>();
  const answer = await runtime.askSideQuestion?.(question, signal, hear, hear);
  expect(answer).toMatchObject({ text: "Late." });
  expect(hear).toHaveBeenCalledWith("Late.");
  const homes = join(bench.root, "runtime/zundra/acp", bench.engine.version);
  expect(readdirSync(homes)).toEqual([]);
  expect(bench.engine.faults()).toEqual([]);
});

test("who can't be asked for a model is told at once, and by name", async (context) => {
  const bench = await engineWorkbench(context);
  Object.assign(bench.gemini, { url: "ftp://example.com" });
  const taken = bench.take(bench.chat().id, "Hello");
  await expect(taken).rejects.toThrow("Zundra has an invalid inference endpoint.");
});
