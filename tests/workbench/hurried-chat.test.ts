import { randomInt } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { isInFlightStatus } from "@zundra/protocol/item-status";
import { expect, test } from "vitest";
import { chanceFrom } from "../chats/random-steps.ts";
import { ScriptedRuntime } from "../doubles/scripted-runtime.ts";
import { testWorkbench } from "../doubles/test-workbench.ts";

/** Everything at once, in any order, while the agent works, asks, fails and answers late. */
async function rush(seed: number): Promise<void> {
  const chance = chanceFrom(seed);
  const agent = new ScriptedRuntime(async (turn) => {
    await sleep(chance.below(6));
    turn.say("A", "B");
    if (chance.below(3) === 0) await turn.ask("item/tool/requestApproval");
    if (chance.below(5) === 0) throw new Error("No luck.");
    await sleep(chance.below(6));
  });
  agent.prepare = async () => {
    await sleep(chance.below(4));
    if (chance.below(8) === 0) throw new Error("Not ready.");
    return {};
  };
  const bench = testWorkbench(agent);
  const { chats, turns, steering, queue, requests, actions, store, ending } = bench.workbench;
  const { id } = chats.create();
  const accepted: string[] = [];
  let count = 0;
  const say = async (send: (text: string) => Promise<unknown>) => {
    const text = `message ${(count += 1)}`;
    await send(text);
    accepted.push(text);
  };
  const deeds = [
    () => say((text) => turns.send(id, { text })),
    () => say((text) => steering.steer(id, text)),
    () => say(async (text) => void queue.enqueueForDelivery({ chatId: id, text })),
    async () => queue.resume(id),
    () => steering.interrupt(id),
    () => requests.answer(requests.pending()[0]?.id ?? "", { decision: "accept" }),
    () => steering.interruptQueued(id, queue.state(id).items.at(-1)?.id ?? ""),
    () => steering.steerQueued(id, queue.state(id).items.at(-1)?.id ?? ""),
    () => actions.fork(id),
  ];
  const work: Promise<unknown>[] = [];
  for (let step = 0; step < 60; step += 1) {
    // Much of it is refused.
    work.push(chance.pick(deeds)!().catch(() => undefined));
    if (chance.below(3) === 0) await sleep(chance.below(4));
  }
  const answering = setInterval(() => {
    for (const request of requests.pending()) {
      void requests.answer(request.id, { decision: "decline" }).catch(() => undefined);
    }
  }, 5);
  await Promise.all(work);
  await expect.poll(() => turns.isBusy(id)).toBe(false);
  clearInterval(answering);
  await ending.stop();

  const chat = store.get(id);
  expect(bench.problems).toEqual([]);
  expect(requests.pending()).toEqual([]);
  expect(chat.status).toMatch(/idle|error/);
  expect(chat.turns.filter(({ status }) => isInFlightStatus(status))).toEqual([]);
  const items = chat.turns.flatMap(({ items }) => items);
  const said = items.flatMap(({ type, text }) => (type === "userMessage" ? [text] : []));
  const waiting = queue.state(id).items.map(({ text }) => text);
  expect(accepted.length).toBeGreaterThan(0);
  expect(accepted.filter((text) => !said.includes(text) && !waiting.includes(text))).toEqual([]);
  await bench.close();
}

test("no haste of the user loses a message or leaves a turn open", async () => {
  for (let round = 0; round < 10; round += 1) {
    const seed = randomInt(0x7fff_ffff);
    await expect(rush(seed), `seed ${seed}`).resolves.toBeUndefined();
  }
});
