import { afterEach, expect, test, vi } from "vitest";
import type { RestorePlan } from "@zundra/protocol/records/restore-plan";
import type { WorkspaceController } from "../workspace-controller.ts";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { textsOf } from "../../../../tests/doubles/agent-hand.ts";
import { overBoth, type Place, places } from "../../../../tests/doubles/chat-keepers.ts";
import { openPageStoreOver } from "../../../../tests/doubles/page-store.ts";

afterEach(() => vi.useRealTimers());

/** A chat with a turn for each text; the last one goes on unless `isOver`. */
async function openOver(place: Place, texts: readonly string[], { isOver = true } = {}) {
  const opened = await openPageStoreOver(place);
  const { chats, store } = opened;
  const { id } = chats.add({ title: "Tides" });
  for (const [at, text] of texts.entries()) {
    chats.send(id, { text });
    if (isOver || at < texts.length - 1) chats.end(id);
  }
  await opened.listed(id);
  await store.chats.selectChat(id);
  const shown = () => {
    const turns = store.getSnapshot().chat?.turns ?? [];
    return textsOf(turns).map((text, at) => {
      const status = turns[at]?.status;
      // In the cloud a turn has a moment before its agent begins.
      return `${text} ${status === "starting" ? "inProgress" : status}`;
    });
  };
  const turnId = (at: number) => chats.get(id).turns[at]?.id ?? "";
  const drafts = () => opened.program.draftsOf(opened.main).map(({ draft }) => draft);
  return { ...opened, id, shown, turnId, drafts };
}

test("a stopped turn stays stopped whatever still comes of it", async () => {
  const { main, program, store, id, shown } = await openOver("this computer", ["Why?"], {
    isOver: false,
  });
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
  const { main, store, shown } = await openOver("this computer", ["Why?"], { isOver: false });
  main.answer({ "chats:interrupt": () => Promise.reject(new Error(message)) });
  await store.turns.stopCurrent();
  expect(shown()).toEqual([turn]);
  expect(store.getSnapshot().notice !== null).toBe(isTold);
});

test("what is done after a stop waits until the turn has ended, but not for ever", async () => {
  const { main, program, store, id, turnId } = await openOver("this computer", ["Why?"], {
    isOver: false,
  });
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

overBoth(
  "in %s, an edited message takes the place of its turn and, if the user agrees, of all that came after",
  async (place) => {
    const { chats, store, id, shown, turnId } = await openOver(place, ["One", "Two", "Three"]);
    expect(await store.turns.editTurn(turnId(1), "Zwei")).toBe(false);
    const question = { kind: "edit", laterMessages: 1, plan: { totalFiles: 0 } };
    expect(store.getSnapshot().restoreConflict).toMatchObject(question);
    expect(chats.get(id).turns).toHaveLength(3);
    expect(await store.turns.resolveRestoreConflict("none")).toBe(true);
    expect(shown()).toEqual(["One completed", "Zwei inProgress"]);
    expect(chats.get(id).turns).toHaveLength(2);
  },
);

overBoth(
  "while an edited message is on its way to %s, the next one waits in the composer",
  async (place) => {
    const { hold, store, id, shown, turnId, waiting } = await openOver(place, ["One", "Two"]);
    const release = hold("action");
    const editing = store.turns.editTurn(turnId(1), "Zwei");
    await settled();
    store.composer.setDraft("Three");
    await store.sending.send();
    release();
    await editing;
    expect([shown().at(-1), store.getSnapshot().draft]).toEqual(["Zwei inProgress", "Three"]);
    expect(waiting(id)).toEqual([]);
  },
);

overBoth("an edit that can't be made in %s changes nothing", async (place) => {
  const { next, store, shown, turnId } = await openOver(place, ["One", "Two"]);
  next("action", "refused");
  expect(await store.turns.editTurn(turnId(1), "Zwei")).toBe(false);
  expect(shown()).toEqual(["One completed", "Two completed"]);
  expect(store.getSnapshot()).toMatchObject({ busy: false, notice: { error: true } });
});

overBoth(
  "a message that fails after its chat was cut in %s stays there, and is sent again without a cut",
  async (place) => {
    const { next, store, shown, turnId, drafts } = await openOver(place, ["One", "Two"]);
    next("send", "refused");
    expect(await store.turns.editTurn(turnId(1), "Zwei")).toBe(false);
    expect(shown()).toEqual(["One completed", "Zwei failed"]);
    const { chat } = store.getSnapshot();
    expect([chat?.status, chat?.turns[1]?.error]).toEqual(["error", expect.any(String)]);
    await settled();
    expect(drafts()).toContain("Zwei");

    // Another cut would fail.
    next("action", "refused");
    await store.turns.regenerateTurn(chat?.turns[1]?.id ?? "");
    expect(shown()).toEqual(["One completed", "Zwei inProgress"]);
  },
);

overBoth(
  "in %s, another message takes the place of a failed one, which is kept among the drafts",
  async (place) => {
    const { next, store, shown, turnId, drafts } = await openOver(place, ["One", "Two"]);
    next("send", "refused");
    await store.turns.editTurn(turnId(1), "Zwei");
    store.composer.setDraft("Three");
    await store.sending.send();
    await settled();
    expect(shown()).toEqual(["One completed", "Three inProgress"]);
    expect(drafts()).toContain("Zwei");
  },
);

test("undoing a turn gives its message back, and asks where files would be lost", async () => {
  const { main, program, store, id, shown, turnId } = await openOver("this computer", [
    "One",
    "Two",
  ]);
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

overBoth(
  "marks in %s show at once, go with a second click, and are taken back when they can't be written",
  async (place) => {
    const { chats, next, store, id, turnId, soon } = await openOver(place, ["One"]);
    const turn = () => store.getSnapshot().chat?.turns[0];
    const reacting = store.turns.reactTurn(turnId(0), "👍");
    expect(turn()).toMatchObject({ feedback: "up", reactions: [{ emoji: "👍" }] });
    await reacting;
    expect(chats.get(id).turns[0]).toMatchObject({ feedback: "up" });
    await store.turns.reactTurn(turnId(0), "👍");
    await soon(() => expect(turn()?.reactions ?? []).toEqual([]));
    next("update", "refused");
    const marking = store.turns.bookmarkTurn(turnId(0), true);
    expect(turn()?.bookmarked).toBe(true);
    await marking;
    expect(turn()).not.toHaveProperty("bookmarked");
    expect(store.getSnapshot().notice?.error).toBe(true);
  },
);

/** Has a message wait in the open chat, which is at work. */
async function queue({ composer, sending, getSnapshot }: WorkspaceController, text: string) {
  composer.setDraft(text);
  await sending.send();
  return getSnapshot().queueState!.items[0]!;
}

overBoth(
  "a message waiting in %s comes back into the composer before what is written there",
  async (place) => {
    const { store, id, waiting } = await openOver(place, ["One"], { isOver: false });
    const message = await queue(store, "Two");
    store.composer.setDraft("Three");
    await store.turns.editQueuedMessage(message);
    expect([store.getSnapshot().draft, waiting(id)]).toEqual(["Two\nThree", []]);
  },
);

test.each(
  places.flatMap((place) =>
    (["unqueue", "action"] as const).flatMap(
      (action) =>
        [
          [place, action, "refused", "there"],
          [place, action, "lost", "here"],
          [place, action, "late", "here"],
        ] as const,
    ),
  ),
)(
  "when the answer of %s to %s is %s, the message is %s alone",
  async (place, action, fate, end) => {
    const isWaiting = action === "unqueue";
    const opened = await openOver(place, ["One", "Two"], { isOver: !isWaiting });
    const { chats, hold, next, program, store, id, turnId, drafts, reopen, waiting } = opened;
    const text = isWaiting ? "Three" : "Two";
    const message = isWaiting ? await queue(store, text) : undefined;
    if (fate === "late") hold(action);
    else next(action, fate);
    const taking = message
      ? store.turns.editQueuedMessage(message)
      : store.turns.restoreTurn(turnId(1));
    const isTaken = () => ![...textsOf(chats.get(id).turns), ...waiting(id)].includes(text);
    if (fate === "late") {
      while (!isTaken()) await settled();
      // Nobody is there any more to hear it.
      await program.signOut();
      store.destroy();
      await program.signIn();
      await reopen();
    } else await taking;
    await settled();
    const found = [!isTaken() && "there", drafts().includes(text) && "here"];
    expect(found.filter(Boolean)).toEqual([end]);
  },
);

overBoth(
  "an edited message is sent although nobody heard that its chat was cut in %s",
  async (place) => {
    const { next, store, shown, turnId } = await openOver(place, ["One", "Two"]);
    next("action", "lost");
    expect(await store.turns.editTurn(turnId(1), "Zwei")).toBe(true);
    expect(shown()).toEqual(["One completed", "Zwei inProgress"]);
  },
);
