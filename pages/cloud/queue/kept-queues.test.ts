import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { doRandomSteps, type Trial } from "../../../tests/chats/random-steps.ts";
import { CloudComputer } from "../../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";

const all = serviceForTests();
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const steps = 40;
const said = () => all.ada.chats.get("chat").document.turns.map(({ items }) => items[0]?.text);
/** Those that went out never, or twice. */
const wrongOf = (written: readonly string[]) =>
  written.filter((text) => said().filter((one) => one === text).length !== 1);

test("whatever happens to two windows, each message that waits on this computer goes out once", async () => {
  expect.hasAssertions();
  const seeds = process.env.ZUNDRA_NEW_SEEDS === "1" ? undefined : [1, 2, 3, 4];
  await doRandomSteps({ steps, ...(seeds && { seeds }), begin });
}, 60_000);

function begin(chance: Parameters<Parameters<typeof doRandomSteps>[0]["begin"]>[0]): Trial {
  const { ada } = all;
  ada.features = { draftPatch: 1 };
  if (ada.chats.list.all.length > 0) ada.chats.remove("chat");
  ada.chats.add({ id: "chat" });
  const computer = new CloudComputer(all.service);
  const written: string[] = [];
  let done = 0;
  const queue = () => computer.pages[0]!.api.messageQueue!;
  const endTurn = () => ada.chats.get("chat").running && ada.chats.end("chat");
  const inWindow = (work: (window: ReturnType<typeof queue>) => Promise<unknown>) => async () => {
    if (computer.pages.length < 2) await computer.open("chat");
    void work(chance.pick(computer.pages)!.api.messageQueue!).catch(() => undefined);
  };
  const write = inWindow(async (window) => {
    const text = `Text ${done}.`;
    await window.add!({ chatId: "chat", text });
    written.push(text);
  });
  return {
    steps: {
      write,
      "write again": write,
      resume: inWindow((window) => window.resume!("chat")),
      end: endTurn,
      "lose the network": () => computer.setOnline(false),
      "find the network": () => computer.setOnline(true),
      "lose an answer": () =>
        all.service.strike({ name: "answerLost", at: "POST /v1/sessions/:chat/turns" }),
      "close a window": () => computer.pages.shift()?.store.destroy(),
      wait: () => vi.advanceTimersByTimeAsync(3000),
    },
    compare: async () => {
      await new Promise(setImmediate);
      done += 1;
      if (done < steps) return;
      all.service.recover();
      computer.setOnline(true);
      if (computer.pages.length === 0) await computer.open("chat");
      for (let round = 0; round < 200 && wrongOf(written).length > 0; round += 1) {
        endTurn();
        if ((await queue().state!("chat")).paused) await queue().resume!("chat");
        await vi.advanceTimersByTimeAsync(2000);
        await new Promise(setImmediate);
      }
      expect(wrongOf(written)).toEqual([]);
    },
    end: () => {
      all.service.recover();
      computer.close();
    },
  };
}
