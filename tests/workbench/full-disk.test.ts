import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { isInFlightStatus } from "@zundra/protocol/item-status";
import { expect, test } from "vitest";
import { onFailingDisk } from "../chats/failing-disk.ts";
import { ScriptedRuntime } from "../doubles/scripted-runtime.ts";
import { testWorkbench } from "../doubles/test-workbench.ts";

/** Sends a message while the disk is full at the given call. Gives the number of calls. */
async function sendOnFullDisk(failAt: number): Promise<number> {
  const agent = new ScriptedRuntime(async (turn) => {
    turn.say("Working");
    await turn.ask("item/tool/requestApproval");
  });
  const bench = testWorkbench(agent);
  const { chats, turns, store, queue, requests } = bench.workbench;
  const { id } = chats.create();
  writeFileSync(join(store.get(id).cwd ?? "", "notes.txt"), "Some notes");
  let failure: Error | undefined;
  const calls = await onFailingDisk("disk full", failAt, async () => {
    const sent = turns.send(id, { text: "First" });
    await sent.catch((error: Error) => (failure = error));
    for (const request of requests.pending()) await requests.answer(request.id, {});
    await turns.running(id)?.ended;
    await turns.settled();
  });

  const said = () => store.get(id).turns.flatMap(({ items }) => items.map(({ text }) => text));
  expect(turns.isBusy(id)).toBe(false);
  expect(store.get(id).turns.some(({ status }) => isInFlightStatus(status))).toBe(false);
  // The message is in the chat, or its sender was told so in words.
  const told = failure?.message ?? "";
  expect(said().includes("First") || told.startsWith("This message could not be saved")).toBe(true);
  expect(told).not.toContain("disk full");

  await turns.send(id, { text: "Second" });
  for (const request of requests.pending()) await requests.answer(request.id, {});
  await turns.running(id)?.ended;
  const before = said();
  expect(before).toContain("Second");
  expect(queue.state(id).items).toEqual([]);
  const next = bench.restart();
  await bench.workbench.ending.stop();
  expect((await next.workbench.store.open(id)).turns.length).toBe(store.get(id).turns.length);
  await next.close();
  return calls;
}

test("a full disk at any step costs no message and leaves no turn open", async () => {
  const calls = await sendOnFullDisk(Number.POSITIVE_INFINITY);
  expect(calls).toBeGreaterThan(5);
  for (let call = 0; call < calls; call += 1) await sendOnFullDisk(call);
});
