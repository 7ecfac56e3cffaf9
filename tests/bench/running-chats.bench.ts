import { setTimeout as sleep } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { ScriptedRuntime } from "../doubles/scripted-runtime.ts";
import { testWorkbench } from "../doubles/test-workbench.ts";
import { type Benchmark, middleOf, watchPauses } from "./benchmark.ts";

setFlagsFromString("--expose_gc");
const collectGarbage = runInNewContext("gc") as () => void;

const chats = 100;
const wordsPerSecond = 50;
const speech = { isOver: false };

/** Speaks until it is told that it is over. */
const agent = new ScriptedRuntime(async (turn) => {
  const itemId = turn.item({ type: "agentMessage", text: "", status: "inProgress" });
  while (!speech.isOver) {
    turn.tell({ type: "delta", itemId, kind: "text", delta: "word " });
    await sleep(1000 / wordsPerSecond);
  }
});

function memory(): number {
  collectGarbage();
  return process.memoryUsage().heapUsed;
}

/** Every chat takes a turn. Gives the longest time in a second that anything else had to wait, and the memory around it. */
async function runAll() {
  const { workbench, events, close } = testWorkbench(agent);
  const ids = Array.from({ length: chats }, () => workbench.chats.create().id);
  const take = async () => {
    speech.isOver = false;
    // Nobody starts a hundred in the same moment.
    for (const id of ids) {
      await workbench.turns.send(id, { text: "Speak" });
      await sleep(5);
    }
    const pause = await middleOf(async () => {
      const longestPause = watchPauses();
      await sleep(1000);
      return longestPause();
    });
    speech.isOver = true;
    for (const id of ids) await workbench.turns.running(id)?.ended;
    await workbench.turns.settled();
    await workbench.store.flush();
    // The test alone remembers them.
    events.length = 0;
    return pause;
  };
  // What the first turns leave is there for good: code, months of the ledger, open chats.
  await take();
  const before = memory();
  const pause = await take();
  const after = memory();
  await close();
  return { pause, before, after };
}

const measured = runAll();

export default [
  {
    what: "longest pause while 100 chats stream",
    against: "30 ms",
    aim: 1,
    measure: async () => ({ ours: (await measured).pause, theirs: 30 }),
  },
  {
    what: "memory after 100 more turns",
    against: "before them",
    aim: 1.1,
    measure: async () => ({ ours: (await measured).after, theirs: (await measured).before }),
  },
] satisfies Benchmark[];
