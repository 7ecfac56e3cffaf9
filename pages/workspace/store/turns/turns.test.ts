import { afterEach, expect, test, vi } from "vitest";
import type { RestorePlan } from "@zundra/protocol/records/restore-plan";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";

afterEach(() => vi.useRealTimers());

/** A chat with a turn for each text; the last one goes on unless `isOver`. */
async function openWithTurns(texts: readonly string[], { isOver = true } = {}) {
  const opened = await openPageStore();
  const { program, store } = opened;
  const { id } = program.chats.add({ title: "Tides" });
  for (const [place, text] of texts.entries()) {
    program.chats.send(id, { text });
    if (isOver || place < texts.length - 1) program.chats.end(id);
  }
  await store.chatList.refreshList();
  await store.chats.selectChat(id);
  const shown = () =>
    (store.getSnapshot().chat?.turns ?? []).map(
      ({ status, items }) => `${items[0]?.displayText} ${status}`,
    );
  const turnId = (place: number) => program.chats.get(id).turns[place]?.id ?? "";
  return { ...opened, id, shown, turnId };
}

test("a stopped turn stays stopped whatever still comes of it", async () => {
  const { main, program, store, id, shown } = await openWithTurns(["Why?"], { isOver: false });
  program.chats.ask(id, "item/tool/requestApproval");
  await settled();
  expect(store.getSnapshot().requests).toHaveLength(1);
  let stop: (() => void) | undefined;
  main.answer({ "chats:interrupt": () => new Promise<void>((resolve) => (stop = resolve)) });
  const stopping = store.turns.stopCurrent();
  const expectStopped = () => {
    expect(shown()).toEqual(["Why? interrupted"]);
    const { chat, chats, requests } = store.getSnapshot();
    expect([chat?.status, chats[0]?.status, requests]).toEqual(["idle", "idle", []]);
  };
  expectStopped();
  program.chats.say(id, "Because");
  program.chats.tell(program.chats.get(id), program.chats.get(id).turns[0]);
  await settled();
  expectStopped();
  program.chats.end(id, "interrupted");
  stop?.();
  await stopping;
  await settled();
  expectStopped();
  program.chats.send(id, { text: "And how?" });
  await settled();
  expect(shown()).toEqual(["Why? interrupted", "And how? inProgress"]);
});

test.each([
  ["The port 4090 is in use.", "Why? inProgress", true],
  ["interrupt_turn_changed", "Why? inProgress", false],
])("a stop that fails with “%s” shows the turn again", async (message, turn, isTold) => {
  const { main, store, shown } = await openWithTurns(["Why?"], { isOver: false });
  main.answer({ "chats:interrupt": () => Promise.reject(new Error(message)) });
  await store.turns.stopCurrent();
  expect(shown()).toEqual([turn]);
  expect(store.getSnapshot().notice !== null).toBe(isTold);
});

test("what is done after a stop waits until the turn has ended, but not for ever", async () => {
  const { main, program, store, id, turnId } = await openWithTurns(["Why?"], { isOver: false });
  main.answer({ "chats:interrupt": () => undefined });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  await store.turns.stopCurrent();
  const editing = store.turns.editTurn(turnId(0), "How?");
  await settled();
  expect(main.howOften("chats:action")).toBe(0);
  const asked = main.howOften("chats:get");
  await vi.advanceTimersByTimeAsync(4000);
  expect(main.howOften("chats:get")).toBeGreaterThan(asked);
  // It may have come before there was anything to stop.
  expect(main.howOften("chats:interrupt")).toBe(2);
  program.chats.end(id, "interrupted");
  await vi.advanceTimersByTimeAsync(1000);
  expect(await editing).toBe(true);
});

test("an edited message takes the place of its turn and of all that came after", async () => {
  const { main, program, store, id, shown, turnId } = await openWithTurns(["One", "Two", "Three"]);
  expect(await store.turns.editTurn(turnId(1), "Zwei")).toBe(true);
  expect(shown()).toEqual(["One completed", "Zwei inProgress"]);
  expect(program.chats.get(id).turns).toHaveLength(2);
  const [, , options] = main.asked.find(({ channel }) => channel === "chats:action")?.args ?? [];
  expect(options).not.toHaveProperty("restoreFiles");
});

test("while an edited message is on its way, the next one waits in the composer", async () => {
  const { main, program, store, shown, turnId } = await openWithTurns(["One", "Two"]);
  const release = program.hold("chats:action");
  const editing = store.turns.editTurn(turnId(1), "Zwei");
  await settled();
  store.composer.setDraft("Three");
  await store.sending.send();
  release();
  await editing;
  expect([shown().at(-1), store.getSnapshot().draft]).toEqual(["Zwei inProgress", "Three"]);
  expect(main.howOften("queue:add")).toBe(0);
});

test("an edit that can't be made changes nothing", async () => {
  const { program, store, shown, turnId } = await openWithTurns(["One", "Two"]);
  program.next("chats:action", "refused");
  expect(await store.turns.editTurn(turnId(0), "Eins")).toBe(false);
  expect(shown()).toEqual(["One completed", "Two completed"]);
  expect(store.getSnapshot()).toMatchObject({ busy: false, notice: { error: true } });
});

test("a message that fails after its chat was cut stays there, and is sent again without a cut", async () => {
  const { main, program, store, shown, turnId } = await openWithTurns(["One", "Two"]);
  program.next("chats:send", "refused");
  expect(await store.turns.editTurn(turnId(1), "Zwei")).toBe(false);
  expect(shown()).toEqual(["One completed", "Zwei failed"]);
  const { chat } = store.getSnapshot();
  expect([chat?.status, chat?.turns[1]?.error]).toEqual(["error", expect.any(String)]);
  await settled();
  expect(program.draftsOf(main).map(({ draft }) => draft)).toContain("Zwei");

  await store.turns.regenerateTurn(chat?.turns[1]?.id ?? "");
  expect(shown()).toEqual(["One completed", "Zwei inProgress"]);
  expect(main.howOften("chats:action")).toBe(1);
});

test("another message takes the place of a failed one, which is kept among the drafts", async () => {
  const { main, program, store, shown, turnId } = await openWithTurns(["One", "Two"]);
  program.next("chats:send", "refused");
  await store.turns.editTurn(turnId(1), "Zwei");
  store.composer.setDraft("Three");
  await store.sending.send();
  await settled();
  expect(shown()).toEqual(["One completed", "Three inProgress"]);
  expect(program.draftsOf(main).map(({ draft }) => draft)).toContain("Zwei");
});

test("undoing a turn gives its message back, and asks where files would be lost", async () => {
  const { main, program, store, id, shown, turnId } = await openWithTurns(["One", "Two"]);
  const changed = program.chats.get(id).turns[1];
  changed?.items.push({
    id: "change",
    type: "fileChange",
    status: "completed",
    changes: [{ path: "/a", kind: "update" }],
  });
  await store.chats.selectChat(id);
  const fork = program.chats.fork.bind(program.chats);
  const plan = { hasConflicts: true, files: [] } as Partial<RestorePlan>;
  main.answer({
    "chats:action": (chatId, _action, options) =>
      options?.restoreFiles === "check"
        ? plan
        : {
            ...structuredClone(fork(chatId, options ?? {})),
            restoreResult: { restoredFilesCount: 1, skippedFiles: ["b.txt"] },
          },
  });
  expect(await store.turns.restoreTurn(turnId(1))).toBe(false);
  expect(store.getSnapshot().restoreConflict).toMatchObject({ kind: "restore", plan });
  expect(await store.turns.resolveRestoreConflict("cancel")).toBe(false);
  await store.turns.restoreTurn(turnId(1));
  expect(await store.turns.resolveRestoreConflict("force")).toBe(true);
  expect(shown()).toEqual(["One completed"]);
  expect(store.getSnapshot()).toMatchObject({
    draft: "Two",
    restoreConflict: null,
    notice: { error: false, message: "turn.restoreSuccess · question.skipped: b.txt" },
  });
});

test("marks show at once, go with a second click, and are taken back when they can't be written", async () => {
  const { program, store, id, turnId } = await openWithTurns(["One"]);
  const turn = () => store.getSnapshot().chat?.turns[0];
  const reacting = store.turns.reactTurn(turnId(0), "👍");
  expect(turn()).toMatchObject({ feedback: "up", reactions: [{ emoji: "👍" }] });
  await reacting;
  await settled();
  expect(program.chats.get(id).turns[0]).toMatchObject({ feedback: "up" });
  await store.turns.reactTurn(turnId(0), "👍");
  await settled();
  expect(turn()?.reactions ?? []).toEqual([]);
  program.next("chats:update", "refused");
  const marking = store.turns.bookmarkTurn(turnId(0), true);
  expect(turn()?.bookmarked).toBe(true);
  await marking;
  expect(turn()).not.toHaveProperty("bookmarked");
  expect(store.getSnapshot().notice?.error).toBe(true);
});

test("a waiting message comes back into the composer before what is written there", async () => {
  const { program, store, id } = await openWithTurns(["One"], { isOver: false });
  const waiting = program.chats.enqueue({ chatId: id, text: "Two" });
  store.composer.setDraft("Three");
  await store.turns.editQueuedMessage(waiting);
  expect([store.getSnapshot().draft, program.chats.queue]).toEqual(["Two\nThree", []]);
});

test.each([
  ["queue:remove", "refused", "there"],
  ["queue:remove", "lost", "here"],
  ["queue:remove", "late", "here"],
  ["chats:action", "refused", "there"],
  ["chats:action", "lost", "here"],
  ["chats:action", "late", "here"],
] as const)(
  "when the answer to %s is %s, the message is %s alone",
  async (channel, fate, place) => {
    const isWaiting = channel === "queue:remove";
    const opened = await openWithTurns(["One", "Two"], { isOver: !isWaiting });
    const { main, program, store, id, turnId, reopen } = opened;
    const take = isWaiting
      ? () => store.turns.editQueuedMessage(program.chats.enqueue({ chatId: id, text: "Three" }))
      : () => store.turns.restoreTurn(turnId(1));
    const text = isWaiting ? "Three" : "Two";
    if (fate === "late") program.hold(channel);
    else program.next(channel, fate);
    const taking = take();
    await settled();
    if (fate === "late") {
      // Nobody is there any more to hear it.
      await program.signOut();
      store.destroy();
      await program.signIn();
      await reopen();
    } else await taking;
    await settled();
    const said = program.chats.get(id).turns.map(({ items }) => items[0]?.displayText ?? "");
    const there = [...said, ...program.chats.queue.map((item) => item.text)];
    const here = program.draftsOf(main).map(({ draft }) => draft);
    const places = [there.includes(text) && "there", here.includes(text) && "here"];
    expect(places.filter(Boolean)).toEqual([place]);
  },
);

test("an edited message is sent although nobody heard that its chat was cut", async () => {
  const { program, store, shown, turnId } = await openWithTurns(["One", "Two"]);
  program.next("chats:action", "lost");
  expect(await store.turns.editTurn(turnId(1), "Zwei")).toBe(true);
  expect(shown()).toEqual(["One completed", "Zwei inProgress"]);
});
