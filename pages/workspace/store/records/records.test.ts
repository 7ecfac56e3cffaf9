import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { afterEach, expect, test, vi } from "vitest";
import { doRandomSteps } from "../../../../tests/chats/random-steps.ts";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { overBoth } from "../../../../tests/doubles/chat-keepers.ts";
import { openPageStore, openPageStoreOver } from "../../../../tests/doubles/page-store.ts";

afterEach(() => vi.useRealTimers());

const turnOf = (place: number) => ({
  id: `turn-${place}`,
  status: "completed" as const,
  startedAt: new Date(place * 1000).toISOString(),
  completedAt: new Date(place * 1000 + 500).toISOString(),
  items: [],
});

test("events in any order, twice, and of chats that nobody knows end in what the program has", () =>
  doRandomSteps({
    steps: 1,
    begin: (chance) => {
      const opening = openPageStore();
      const shuffle = async () => {
        const { main, program, store } = await opening;
        const { id } = program.chats.add({ title: "Tides" });
        const other = program.chats.add({ title: "Gone" });
        await store.chatList.refreshList();
        await store.chats.selectChat(id);

        const events: WorkbenchEvent[] = [];
        vi.spyOn(program, "tell").mockImplementation((event) => {
          events.push(structuredClone(event));
        });
        program.chats.delete(other.id);
        for (const text of ["Why?", "Really?"]) {
          program.chats.send(id, { text });
          program.chats.say(id, "Because", " of", " the moon.");
          program.chats.end(id);
          // That doesn't give the chat another time.
          for (const title of ["Tides?", text]) program.chats.update(id, { title });
        }
        const order = [...events, ...events].toSorted(() => chance.below(3) - 1);
        for (const event of order) await main.tell("workbench:event", event);
      };
      return {
        steps: { shuffle },
        compare: async () => {
          const { program, store } = await opening;
          for (let round = 0; round < 20; round += 1) await settled();
          const { chat, chats } = store.getSnapshot();
          expect(chat).toMatchObject(program.chats.get(chat?.id ?? ""));
          expect(chats).toEqual(program.chats.rows(true));
        },
        end: async () => (await opening).store.destroy(),
      };
    },
  }));

test("a long chat shows its newest turns at once, and all of them soon", async () => {
  const { main, program, store } = await openPageStore();
  const turns = Array.from({ length: 100 }, (_, place) => turnOf(place));
  const long = program.chats.add({ title: "Long", turns });
  const short = program.chats.add({ title: "Short", turns: turns.slice(0, 1) });
  const count = () => store.getSnapshot().chat?.turns.length;
  await store.chats.selectChat(long.id);
  expect([count(), store.getSnapshot().chatLoading]).toEqual([35, false]);
  await vi.waitFor(() => expect(count()).toBe(100));

  // From memory it is there before anybody is asked, and only its newest turns are read again.
  await store.chats.selectChat(short.id);
  const before = store.getSnapshot();
  const reading = store.chats.selectChat(long.id);
  expect([count(), store.getSnapshot().chatLoading]).toEqual([100, false]);
  await reading;
  await settled();
  expect(before.chat?.id).toBe(short.id);
  const asked = main.asked.filter(({ channel }) => channel === "chats:get");
  expect(asked.map(({ args }) => args[1])).toEqual([
    { newest: 35 },
    undefined,
    { newest: 35 },
    { newest: 35 },
  ]);
});

overBoth(
  "a word streamed from %s changes its own turn and item alone, and is drawn with the next frame",
  async (place) => {
    const { chats, store, listed, soon } = await openPageStoreOver(place);
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const { id } = chats.add({ title: "Tides", turns: [turnOf(1), turnOf(2)] });
    await listed(id);
    await store.chats.selectChat(id);
    chats.send(id, { text: "Why?" });
    const item = chats.item(id, { type: "agentMessage", text: "" });
    const said = () => store.getSnapshot().chat?.turns.at(-1)?.items[1]?.text;
    await soon(() => expect(said()).toBe(""));
    await vi.advanceTimersByTimeAsync(20);

    const before = store.getSnapshot();
    const drawn = vi.fn<() => void>();
    store.subscribe(drawn);
    for (const word of ["Because", " of", " the moon"]) chats.grow(id, item, word);
    while (said() !== "Because of the moon") await settled();
    const now = store.getSnapshot();
    expect(now.chat?.turns[0]).toBe(before.chat?.turns[0]);
    expect(now.chat?.turns.at(-1)?.items[0]).toBe(before.chat?.turns.at(-1)?.items[0]);
    expect([now.chats, drawn.mock.calls.length]).toEqual([before.chats, 0]);
    expect(now.chats).toBe(before.chats);
    await vi.advanceTimersByTimeAsync(20);
    expect(drawn).toHaveBeenCalledTimes(1);
  },
);

test("what was missed is read again, until it can be read", async () => {
  const { program, store } = await openPageStore();
  const { id } = program.chats.add({ title: "Tides" });
  await store.chats.selectChat(id);
  program.chats.send(id, { text: "Why?" });
  const item = program.chats.item(id, { type: "agentMessage", text: "" });
  await program.told();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  vi.spyOn(program, "tell").mockImplementationOnce(() => undefined);
  program.next("chats:get", "refused", "refused");
  for (const word of ["Because", " of"]) program.chats.grow(id, item, word);
  await program.told();
  const shown = () => store.getSnapshot().chat?.turns[0]?.items[1]?.text;
  expect(shown()).toBe("");
  await vi.advanceTimersByTimeAsync(4000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(shown()).toBe("Because of"));
});

test("what the page shows ahead of the program goes without a trace, whatever came meanwhile", async () => {
  const { program, store } = await openPageStore();
  const { id } = program.chats.add({ title: "Tides", turns: [turnOf(1)] });
  await store.chatList.refreshList();
  await store.chats.selectChat(id);
  let isAhead = true;
  store.records.addOverlay({
    fields: (chat) => (isAhead && chat.id === id ? { title: "Moon" } : undefined),
    turns: (turns) => (isAhead ? [...turns, turnOf(9)] : turns),
  });
  const shown = () => {
    const { chat, chats } = store.getSnapshot();
    return [chat?.title, chats[0]?.title, chat?.turns.length];
  };
  store.records.refresh(id);
  expect(shown()).toEqual(["Moon", "Moon", 2]);
  program.chats.send(id, { text: "Why?" });
  await program.told();
  expect(shown()).toEqual(["Moon", "Moon", 3]);
  isAhead = false;
  store.records.refresh(id);
  expect(shown()).toEqual(["Tides", "Tides", 2]);
});
