import type { DraftChanges } from "@zundra/protocol/records/drafts";
import { expect, test, vi } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { textsOf } from "../../../../tests/doubles/agent-hand.ts";
import { overBoth, type Place } from "../../../../tests/doubles/chat-keepers.ts";
import { openPageStore, openPageStoreOver } from "../../../../tests/doubles/page-store.ts";
import { turnKeyOf } from "../turn-keys.ts";

async function openOver(place: Place) {
  const opened = await openPageStoreOver(place);
  const { id } = opened.chats.add({ title: "Tides" });
  await opened.listed(id);
  await opened.store.chats.selectChat(id);
  const write = (text: string) => opened.store.composer.setDraft(text);
  return { ...opened, id, write };
}

overBoth(
  "in %s, a first message is there at once, keeps its row, and is sent once",
  async (place) => {
    const {
      main,
      program,
      chats: agent,
      hold,
      store,
      rows,
      waiting,
    } = await openPageStoreOver(place);
    const releases = [hold("create"), hold("send")];
    store.composer.setDraft("Tell me of\nthe tides");
    const sending = [store.sending.send(), store.sending.send()];
    await settled();
    const before = store.getSnapshot();
    expect(before).toMatchObject({ draft: "", selected: null, busy: true });
    expect(before.chat).toMatchObject({ title: "Tell me of the tides", status: "running" });
    for (const release of releases) release();
    await Promise.all(sending);
    const { chat, selected } = store.getSnapshot();
    expect(chat?.id).toBe(selected);
    expect(chat?.turns.map(turnKeyOf)).toEqual(before.chat?.turns.map(turnKeyOf));
    expect(chat?.turns[0]?.status).toMatch(/starting|inProgress/);
    expect(rows()).toMatchObject([{ id: selected, status: "running" }]);
    expect([agent.get(selected!).turns.length, waiting(selected!)]).toEqual([1, []]);
    await settled();
    expect(program.draftsOf(main).filter(({ draft }) => draft)).toEqual([]);
    expect(store.getSnapshot().syncIssues ?? []).toEqual([]);
  },
);

test.each([
  ["this computer", "create"],
  ["this computer", "send"],
  ["the cloud", "send"],
] as const)("a text is back when %s refuses to %s", async (place, action) => {
  const { next, store, rows } = await openPageStoreOver(place);
  next(action, "refused");
  store.composer.setDraft("Why?");
  await store.sending.send();
  expect(store.getSnapshot()).toMatchObject({
    draft: "Why?",
    selected: null,
    chat: null,
    busy: false,
    notice: { error: true },
  });
  await store.sending.send();
  expect(textsOf(store.getSnapshot().chat?.turns)).toEqual(["Why?"]);
  expect(rows()).toHaveLength(1);
});

overBoth(
  "a message that arrived in %s although the page heard of a failure isn't sent again",
  async (place) => {
    const { chats, next, store, id, write, waiting } = await openOver(place);
    next("send", "lost");
    write("Why?");
    await store.sending.send();
    const { draft, notice, chat } = store.getSnapshot();
    expect([draft, notice, textsOf(chat?.turns)]).toEqual(["", null, ["Why?"]]);
    expect([chats.get(id).turns.length, waiting(id)]).toEqual([1, []]);
  },
);

test("when nobody knows whether a message arrived, the next attempt asks first", async () => {
  const { main, program, store, id, write } = await openOver("this computer");
  const send = main.asked.length;
  main.answer({ "chats:send": () => Promise.reject(new Error("Gone.")) });
  program.next("chats:submission-status", "lost");
  write("Why?");
  await store.sending.send();
  expect(store.getSnapshot()).toMatchObject({ draft: "Why?", notice: { error: true } });

  program.openWindow(main);
  await store.sending.send();
  const asked = main.asked.slice(send).filter(({ channel }) => /send|status/.test(channel));
  const ids = asked.map(({ channel, args }) =>
    channel === "chats:send" ? (args[4] as { clientMessageId: string }).clientMessageId : args[1],
  );
  expect(asked.map(({ channel }) => channel.slice(6))).toEqual([
    "send",
    "submission-status",
    "submission-status",
    "send",
  ]);
  expect(new Set(ids).size).toBe(1);
  expect(textsOf(program.chats.get(id).turns)).toEqual(["Why?"]);
  expect(store.getSnapshot().draft).toBe("");
});

test("a message that comes back while another is written stays a message of its own", async () => {
  const { main, program, store, write } = await openOver("this computer");
  let fail: (() => void) | undefined;
  const failing = new Promise<never>((_resolve, reject) => {
    fail = () => reject(new Error("Gone."));
  });
  main.answer({ "chats:send": () => failing });
  program.next("chats:submission-status", "lost");
  write("Why?");
  const sending = store.sending.send();
  await settled();
  write("And how?");
  fail?.();
  await sending;
  await settled();
  expect(store.getSnapshot().draft).toBe("And how?");
  const saved = program.draftsOf(main).map(({ draft }) => draft);
  expect(saved.toSorted()).toEqual(["And how?", "Why?"]);
});

test("what is stopped before it has left is in the composer again, and nothing is sent", async () => {
  const { main, program, store } = await openPageStore();
  const release = program.hold("chats:create");
  store.composer.setDraft("Why?");
  const sending = store.sending.send();
  await settled();
  await store.turns.stopCurrent();
  expect(store.getSnapshot()).toMatchObject({ draft: "Why?", chat: null });
  release();
  await sending;
  expect(store.getSnapshot()).toMatchObject({ draft: "Why?", selected: null, busy: false });
  expect(main.howOften("chats:send")).toBe(0);
});

overBoth(
  "in %s, a text for a chat that works is queued, and nothing at all stops it",
  async (place) => {
    const { chats, next, store, id, write, waiting } = await openOver(place);
    write("Why?");
    await store.sending.send();
    write("And how?");
    next("queue", "lost");
    await store.sending.send();
    expect([waiting(id), store.getSnapshot().draft]).toEqual([["And how?"], ""]);
    await store.sending.send();
    expect(chats.get(id).status).toBe("idle");
  },
);

overBoth("in %s, what is written while a message is looked at is the next one", async (place) => {
  const { chats, hold, store, id, write } = await openOver(place);
  const release = hold("update");
  void store.agents.changeChat({ executionMode: "plan" });
  write("Why?");
  const sending = store.sending.send();
  await settled();
  write("Why? And how?");
  release();
  await sending;
  expect(textsOf(chats.get(id).turns)).toEqual(["Why?"]);
  expect(store.getSnapshot().draft).toBe("And how?");
});

test.each([
  ["replaces the text", "never mi"],
  ["opens another chat", "@a.txt delete nothing"],
])(
  "what was sent is sent, also when somebody %s before its files are found",
  async (what, text) => {
    const { program, store, id, write } = await openOver("this computer");
    const other = program.chats.add({ title: "Winds" });
    await store.chatList.refreshList();
    const release = program.hold("chats:context-reference");
    write("@a.txt delete nothing");
    const file = { id: "a.txt", label: "a.txt", path: "/a.txt", kind: "file" } as const;
    void store.composer.addContextReference(file, { kind: "file", token: "@a.txt" });
    const sending = store.sending.send();
    await settled();
    if (what === "replaces the text") write(text);
    else await store.chats.selectChat(other.id);
    release();
    await sending;
    const [turn] = program.chats.get(id).turns;
    expect(turn?.items[0]).toMatchObject({
      displayText: "@a.txt delete nothing",
      attachments: [{ path: "/a.txt" }],
    });
    await store.chats.selectChat(id);
    expect(store.getSnapshot().draft).toBe(what === "replaces the text" ? text : "");
    expect(program.chats.get(other.id).turns).toEqual([]);
  },
);

overBoth("messages for %s leave the composer at once and arrive in their order", async (place) => {
  const { chats, hold, store, write, id, waiting, soon } = await openOver(place);
  const releases = [hold("send"), hold("queue")];
  const shown = () => store.getSnapshot().queueState?.items.map(({ text }) => text);
  const sending: Promise<void>[] = [];
  for (const text of ["One", "Two", "Three"]) {
    write(text);
    sending.push(store.sending.send());
    await settled();
    expect(store.getSnapshot().draft).toBe("");
  }
  expect(shown()).toEqual(["Two", "Three"]);
  for (const release of releases) release();
  await Promise.all(sending);
  expect([textsOf(chats.get(id).turns), waiting(id)]).toEqual([["One"], ["Two", "Three"]]);
  await soon(() => expect(shown()).toEqual(["Two", "Three"]));
  chats.end(id);
  chats.end(id);
  await soon(() =>
    expect(textsOf(store.getSnapshot().chat?.turns)).toEqual(["One", "Two", "Three"]),
  );
});

overBoth("a message that can't wait in %s is back in the composer", async (place) => {
  const { next, store, write } = await openOver(place);
  write("One");
  await store.sending.send();
  next("queue", "refused");
  write("Two");
  await store.sending.send();
  expect(store.getSnapshot()).toMatchObject({ draft: "Two", notice: { error: true } });
  expect(store.getSnapshot().queueState?.items).toEqual([]);
});

test("a refusal is told for as long as it is so", async () => {
  const { store } = await openPageStore();
  store.composer.setDraft("Why?");
  store.ui.setUi({ keyLoading: true, hasKey: false });
  await store.sending.send();
  const notices = [store.getSnapshot().notice?.message];
  store.composer.setDraft("Why then?");
  notices.push(store.getSnapshot().notice?.message);
  store.ui.setUi({ keyLoading: false, hasKey: true });
  notices.push(store.getSnapshot().notice?.message);
  expect(notices).toEqual(["general.keyLoading", "general.keyLoading", undefined]);
});

test("a message is on the disk as one on its way before its chat can have it", async () => {
  const { main, store, id, write } = await openOver("this computer");
  write("Why?");
  await store.sending.send();
  const sent = main.asked.findIndex(({ channel }) => channel === "chats:send");
  const saves = main.asked
    .slice(0, sent)
    .flatMap(({ channel, args }) => (channel === "drafts:save" ? [args[0] as DraftChanges] : []));
  expect(saves.at(-1)?.atOnce).toBe(true);
  expect(saves.flatMap(({ changed }) => changed)).toContainEqual(
    expect.objectContaining({ draft: "Why?", pending: true, submissionChatId: id }),
  );
});

test("a message on its way is found again after a reload", async () => {
  const { main, store, reopen } = await openPageStore();
  main.answer({ "chats:send": () => new Promise(() => {}) });
  store.composer.setDraft("Why?");
  void store.sending.send();
  await settled();
  store.destroy();
  const later = await reopen();
  await settled();
  expect(later.getSnapshot()).toMatchObject({ draft: "Why?", draftRecovery: true });
});

overBoth(
  "in %s, an approved plan and a repeated message leave the composer as it is",
  async (place) => {
    const { chats, store, id, write, soon } = await openOver(place);
    const ended = (...texts: string[]) =>
      soon(() => {
        const { chat } = store.getSnapshot();
        expect([chat?.status, textsOf(chat?.turns)]).toEqual(["idle", texts]);
      });
    chats.send(id, { text: "Plan it" });
    chats.end(id);
    await ended("Plan it");
    write("half a thought");
    await store.sending.resendAssistantTurn(chats.get(id).turns[0]?.id ?? "");
    chats.end(id);
    await ended("Plan it", "Plan it");
    await store.agents.changeChat({ executionMode: "plan" });
    await store.sending.approveAndExecutePlan();
    const said = ["Plan it", "Plan it", expect.stringMatching(/^Implement/)];
    expect(textsOf(chats.get(id).turns)).toEqual(said);
    expect(store.getSnapshot()).toMatchObject({
      chat: { executionMode: "default" },
      draft: "half a thought",
    });
  },
);

overBoth(
  "another account sees nothing of a message that the last one sent to %s",
  async (place) => {
    const { program, hold, store } = await openPageStoreOver(place);
    const releases = [hold("create"), hold("send")];
    store.composer.setDraft("Why?");
    const sending = store.sending.send();
    await settled();
    await program.signOut();
    await program.signIn("ben");
    await vi.waitFor(() => expect(store.getSnapshot().initialized).toBe(true));
    for (const release of releases) release();
    await sending;
    expect(store.getSnapshot()).toMatchObject({ draft: "", chat: null, busy: false, notice: null });
  },
);

test("files that are still being attached go with the message that they were put into", async () => {
  const { main, program, store, id, write } = await openOver("this computer");
  const release = program.hold("chats:attach");
  const sending: Promise<void>[] = [];
  for (const text of ["One", "Two"]) {
    write(text);
    void store.composer.attachFiles([`/${text}.png`]);
    sending.push(store.sending.send());
    await settled();
    expect(store.getSnapshot().draft).toBe("");
  }
  write("Three");
  release();
  await Promise.all(sending);
  const [turn] = program.chats.get(id).turns;
  const paths = [turn?.items[0], ...program.chats.queue].map((message) =>
    message?.attachments?.map(({ path }) => path),
  );
  expect(paths).toEqual([["/One.png"], ["/Two.png"]]);
  expect(store.getSnapshot()).toMatchObject({ draft: "Three", attachments: [] });
  await settled();
  expect(program.draftsOf(main).flatMap(({ attachments }) => attachments)).toEqual([]);
});

test("a file that can't be attached brings its message back, with the others", async () => {
  const { main, program, store, id, write } = await openOver("this computer");
  write("One");
  await store.composer.attachFiles(["/b.png"]);
  const refusals: ((reason: Error) => void)[] = [];
  main.answer({ "chats:attach": () => new Promise((_resolve, refuse) => refusals.push(refuse)) });
  void store.composer.attachFiles(["/a.png"]);
  const sending = store.sending.send();
  await settled();
  expect(store.getSnapshot().draft).toBe("");
  refusals[0]?.(new Error("It is too large."));
  await sending;
  expect(store.getSnapshot()).toMatchObject({
    draft: "One",
    attachments: [{ path: "/b.png" }],
    notice: { error: true },
  });
  expect(program.chats.get(id).turns).toEqual([]);
});
