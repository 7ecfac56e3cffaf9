import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { type Fault, onFailingDisk } from "../chats/failing-disk.ts";
import { ScriptedRuntime } from "../doubles/scripted-runtime.ts";
import { type TestWorkbench, testWorkbench } from "../doubles/test-workbench.ts";

const root = mkdtempSync(join(tmpdir(), "step-back-"));
const home = join(root, "home");
afterAll(() => rmSync(root, { recursive: true, force: true }));

const agent = new ScriptedRuntime((turn) => {
  const { prompt, cwd } = turn.input;
  const command = `printf '${prompt}' > notes.txt; printf '${prompt}' > new/${prompt}.txt`;
  turn.item({ type: "commandExecution", status: "completed", command });
  mkdirSync(join(cwd, "new"), { recursive: true });
  writeFileSync(join(cwd, "notes.txt"), prompt);
  writeFileSync(join(cwd, "new", `${prompt}.txt`), prompt);
});

const first = testWorkbench(agent, {}, home);
const chat = first.workbench.chats.create();
const { cwd = "" } = chat;

async function take({ workbench }: TestWorkbench, text: string): Promise<void> {
  await workbench.turns.send(chat.id, { text });
  await workbench.turns.running(chat.id)?.ended;
}

/** All that a step back changes. */
async function stateOf({ workbench }: TestWorkbench): Promise<string> {
  const { turns, agentSessions } = await workbench.store.open(chat.id);
  const entries = readdirSync(cwd, { recursive: true, withFileTypes: true });
  const files = entries.map((entry) => {
    const path = join(entry.parentPath, entry.name);
    return entry.isFile() ? `${path}: ${readFileSync(path, "utf8")}` : path;
  });
  const sessions = Object.values(agentSessions ?? {}).map(({ sessionId }) => sessionId);
  return JSON.stringify([turns.map(({ items }) => items[0]?.text), files.toSorted(), sessions]);
}

/** From before the second message on. */
const back = ({ workbench }: TestWorkbench) => {
  const turnId = workbench.store.get(chat.id).turns[1]?.id ?? "";
  const options = { turnId, before: true, inPlace: true, restoreFiles: "smart" } as const;
  return workbench.actions.fork(chat.id, options);
};
const undo = ({ workbench }: TestWorkbench) => workbench.actions.bringBack(chat.id, "undo");
const redo = ({ workbench }: TestWorkbench) => workbench.actions.bringBack(chat.id, "redo");

test("whatever write of a step back or of its undo fails, the old state stands or the new one, and the way back works", async () => {
  for (const text of ["one", "two", "three"]) await take(first, text);
  const whole = await stateOf(first);
  await first.workbench.ending.stop();
  cpSync(home, join(root, "whole"), { recursive: true });
  const second = first.restart();
  await second.workbench.store.open(chat.id);
  await back(second);
  const cut = await stateOf(second);
  expect(cut).not.toBe(whole);
  await second.workbench.ending.stop();
  cpSync(home, join(root, "cut"), { recursive: true });

  /** Gives whether the disk failed at all. */
  const tryAt = async (step: typeof back | typeof undo, fault: Fault, failAt: number) => {
    const [before, after] = step === back ? [whole, cut] : [cut, whole];
    rmSync(home, { recursive: true });
    const copy = join(root, step === back ? "whole" : "cut");
    cpSync(copy, home, { recursive: true, preserveTimestamps: true });
    let bench = first.restart();
    await bench.workbench.store.open(chat.id);
    const calls = await onFailingDisk(fault, failAt, async () => {
      await step(bench).catch(() => undefined);
      if (fault === "disk full") return;
      await bench.workbench.ending.stop().catch(() => undefined);
      // Nothing is tried again later.
      await bench.workbench.store.stop().catch(() => undefined);
    });
    if (fault === "killed") bench = first.restart();

    const place = `${step.name}, ${fault} at ${failAt}: `;
    const state = async () => place + (await stateOf(bench));
    const found = await state();
    expect([place + before, place + after]).toContain(found);
    if (found === place + before) await step(bench);
    expect(await state()).toBe(place + after);
    await (step === back ? undo : redo)(bench);
    expect(await state()).toBe(place + before);
    await (step === back ? redo : undo)(bench);
    expect(await state()).toBe(place + after);
    expect(readdirSync(join(home, "checkpoints/restoring"))).toEqual([]);
    await bench.workbench.ending.stop();
    return failAt < calls;
  };
  for (const step of [back, undo]) {
    for (const fault of ["killed", "disk full"] as const) {
      let failAt = 0;
      while (await tryAt(step, fault, failAt)) failAt += 1;
      expect(failAt).toBeGreaterThan(10);
    }
  }
});
