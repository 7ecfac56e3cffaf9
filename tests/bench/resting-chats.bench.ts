import { randomUUID } from "node:crypto";
import { collectGarbage } from "../doubles/garbage.ts";
import { ManualClock } from "../doubles/manual-clock.ts";
import { ScriptedRuntime } from "../doubles/scripted-runtime.ts";
import { testWorkbench } from "../doubles/test-workbench.ts";
import type { Benchmark } from "./benchmark.ts";

const chatCount = 400;
const restMs = 15 * 60_000;
/** Of one chat; no two say the same. */
const words = () => Array.from({ length: 8_000 }, () => randomUUID()).join(" ");

async function heap(): Promise<number> {
  await collectGarbage();
  return process.memoryUsage().heapUsed;
}

/** Gives the home in which they lie. */
async function writeChats(): Promise<string> {
  const { workbench, root } = testWorkbench(new ScriptedRuntime());
  const { store } = workbench;
  for (let number = 0; number < chatCount; number += 1) {
    const chat = store.create({});
    const items = [{ id: "a", type: "agentMessage", text: words() }];
    chat.turns.push({ id: "t", status: "completed", startedAt: chat.createdAt, items });
    store.changed(chat, true);
  }
  await workbench.ending.stop();
  return root;
}

/** Opens one chat after the other, as a window does that goes through the list. */
async function lookAtAll() {
  const root = await writeChats();
  const clock = new ManualClock(new Date().toISOString());
  const { workbench, close } = testWorkbench(new ScriptedRuntime(), { clock }, root);
  const before = await heap();
  for (const { id } of workbench.chats.list()) await workbench.chats.open(id);
  await clock.pass(restMs);
  const after = await heap();
  await close();
  return { ours: after, theirs: before };
}

export default [
  {
    what: `heap after ${chatCount} chats were looked at, and a rest`,
    against: "before",
    aim: 1.3,
    measure: lookAtAll,
  },
] satisfies Benchmark[];
