import { setTimeout as sleep } from "node:timers/promises";
import { ScriptedRuntime } from "../doubles/scripted-runtime.ts";
import { testWorkbench } from "../doubles/test-workbench.ts";
import { type Benchmark, watchPauses } from "./benchmark.ts";

const chats = 100;
/** Each of them says 50 words a second, for this long. */
const seconds = 5;

const agent = new ScriptedRuntime(async (turn) => {
  const itemId = turn.item({ type: "agentMessage", text: "", status: "inProgress" });
  for (let word = 0; word < 50 * seconds; word += 1) {
    turn.tell({ type: "delta", itemId, kind: "text", delta: "word " });
    await sleep(20);
  }
});

/** The longest time that anything else had to wait. */
async function runAll(): Promise<number> {
  const { workbench, close } = testWorkbench(agent);
  const ids = Array.from({ length: chats }, () => workbench.chats.create().id);
  await workbench.store.flush();
  let longestPause = watchPauses();
  for (const id of ids) {
    void workbench.turns.send(id, { text: "Speak" });
    await sleep(10);
  }
  console.log("starting", longestPause());
  longestPause = watchPauses();
  await sleep(2000);
  console.log("streaming", longestPause());
  longestPause = watchPauses();
  await Promise.all(ids.map((id) => workbench.turns.running(id)?.ended));
  const pause = longestPause();
  longestPause = watchPauses();
  await sleep(2000);
  console.log("idle", longestPause());
  await close();
  return pause;
}

export default [
  {
    what: "100 chats that stream at once: longest pause of the main process",
    against: "30 ms",
    aim: 1,
    measure: async () => ({ ours: await runAll(), theirs: 30 }),
  },
] satisfies Benchmark[];
