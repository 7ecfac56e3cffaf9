import { expect, test } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { overBoth, type Place } from "../../../../tests/doubles/chat-keepers.ts";
import { openPageStore, openPageStoreOver } from "../../../../tests/doubles/page-store.ts";

const turnOf = (place: number) => ({
  id: `turn-${place}`,
  status: "completed" as const,
  startedAt: new Date(place * 1000).toISOString(),
  items: [],
});

async function openOver(place: Place, ...titles: string[]) {
  const opened = await openPageStoreOver(place);
  const ids = titles.map((title) => opened.chats.add({ title, turns: [turnOf(1)] }).id);
  await opened.listed(...ids);
  return { ...opened, ids: ids as [string, string] };
}

overBoth(
  "from %s, the chat that was chosen last is shown, whichever answer comes first",
  async (place) => {
    const { hold, store, ids } = await openOver(place, "Tides", "Moon");
    const release = hold("get");
    const first = store.chats.selectChat(ids[0]);
    expect(store.getSnapshot()).toMatchObject({ chatLoading: true, chat: { title: "Tides" } });
    const second = store.chats.selectChat(ids[1]);
    release();
    await Promise.all([first, second]);
    const { chat, chatLoading, selected } = store.getSnapshot();
    expect([chat?.title, chat?.turns.length, chatLoading, selected]).toEqual([
      "Moon",
      1,
      false,
      ids[1],
    ]);
    expect(store.records.get(ids[0])?.turns).toHaveLength(1);
  },
);

overBoth("a chat of %s that can't be read says so and keeps what is known of it", async (place) => {
  const { next, store, ids } = await openOver(place, "Tides", "Moon");
  next("get", "refused");
  await store.chats.selectChat(ids[0]);
  expect(store.getSnapshot()).toMatchObject({
    chatLoadFailed: true,
    chatLoading: false,
    chat: { title: "Tides" },
    notice: { error: true },
  });
});

overBoth(
  "in %s, what was begun stays where it was begun, and new chats don't replace each other",
  async (place) => {
    const { main, program, store, ids } = await openOver(place, "Tides", "Moon");
    const write = (text: string) => store.composer.setDraft(text);
    write("new");
    await store.chats.selectChat(ids[0]);
    write("tides");
    store.agents.setWorkflowMode("review");
    await store.chats.selectChat(ids[1]);
    expect(store.getSnapshot()).toMatchObject({ draft: "", workflowMode: null });
    store.chats.stepNavigation(-1);
    const tides = { draft: "tides", workflowMode: "review", selected: ids[0] };
    expect(store.getSnapshot()).toMatchObject(tides);
    store.chats.stepNavigation(-1);
    expect(store.getSnapshot()).toMatchObject({ draft: "new", selected: null });
    store.chats.stepNavigation(-1);
    store.chats.newChat();
    write("newer");
    await settled();
    const drafts = program.draftsOf(main).map(({ draft }) => draft);
    expect(drafts.toSorted()).toEqual(["new", "newer", "tides"]);

    const saved = program.draftsOf(main).find(({ draft }) => draft === "new");
    await store.chats.restoreDraft(saved?.key ?? "");
    expect(store.getSnapshot()).toMatchObject({ draft: "new", selected: null });
    await settled();
    expect(program.draftsOf(main)).toHaveLength(3);
  },
);

test("a page begins in the chat that was shown last, and what was begun for a new one stays there", async () => {
  const { store, ids, reopen } = await openOver("this computer", "Tides");
  store.composer.setDraft("Some words");
  await store.chats.selectChat(ids[0]);
  await settled();
  store.destroy();
  const next = await reopen();
  await settled();
  expect(next.getSnapshot()).toMatchObject({ selected: ids[0], draft: "" });
  next.chats.stepNavigation(-1);
  expect(next.composer.sessionOf("work", null)).toMatchObject({ draft: "Some words" });
});

test.each([
  ["", "From elsewhere", 1],
  ["Mine", "Mine", 0],
])(
  "beside %j, what a closed window has left for a chat is shown there: %j",
  async (own, shown, taken) => {
    const { main, program, store, ids } = await openOver("this computer", "Tides", "Moon");
    await store.chats.selectChat(ids[0]);
    store.composer.setDraft("From elsewhere");
    await settled();
    const entry = program.draftsOf(main).find(({ selected }) => selected === ids[0])!;
    store.composer.setDraft(own);
    await store.chats.selectChat(ids[1]);
    const left = async (chatId: string) => (chatId === ids[0] ? { owner: "closed", entry } : null);
    main.answer({ "drafts:left": left, "drafts:taken": async () => true as const });
    await store.chats.selectChat(ids[0]);
    await settled();
    expect(store.getSnapshot().draft).toBe(shown);
    expect(program.draftsOf(main)).toMatchObject([{ draft: shown }]);
    expect(main.howOften("drafts:taken")).toBe(taken);
  },
);

test("a first message makes its chat, with the files and settings of the composer", async () => {
  const { main, program, store } = await openPageStore();
  await store.composer.attachFiles(["/a"]);
  const { stagedChatId, config } = store.getSnapshot();
  store.getSnapshot();
  store.composer.change(store.composer.session, { config: { ...config, permission: "ask" } });
  const shown: (string | null)[] = [];
  const before = (chatId: string) => shown.push(chatId, store.getSnapshot().selected);
  const chatId = await store.chats.ensureChat(store.composer.capture(), before);
  expect([chatId, ...shown]).toEqual([stagedChatId, stagedChatId, null]);
  expect(program.chats.get(chatId).permission).toBe("ask");
  expect(store.getSnapshot()).toMatchObject({ selected: chatId, chat: { id: chatId } });
  expect(await store.chats.ensureChat(store.composer.capture())).toBe(chatId);
  expect(main.howOften("chats:create")).toBe(1);
});

overBoth(
  "a chat of %s that another window deletes leaves what was written for it",
  async (place) => {
    const { chats, store, ids, soon } = await openOver(place, "Tides", "Moon");
    await store.chats.selectChat(ids[0]);
    store.composer.setDraft("Why?");
    chats.remove(ids[0]);
    const left = { selected: null, chat: null, draft: "Why?" };
    await soon(() => expect(store.getSnapshot()).toMatchObject(left));
  },
);

test.each(["written", "sent"])(
  "what was just %s for a chat that went while the page was closed is a new message",
  async (what) => {
    const { main, program, store, ids, reopen } = await openOver("this computer", "Tides", "Moon");
    await store.chats.selectChat(ids[0]);
    store.composer.setDraft("Why?");
    // It never gets there.
    main.answer({ "chats:send": () => new Promise(() => {}) });
    if (what === "sent") void store.sending.send();
    await settled();
    store.destroy();
    program.chats.delete(ids[0]);
    const { getSnapshot } = await reopen();
    await settled();
    expect(getSnapshot()).toMatchObject({ selected: null, draft: "Why?", notice: null });
  },
);

overBoth(
  "in %s, a search result is gone to however old it is, unless another was chosen since",
  async (place) => {
    const { chats, store, ids, listed } = await openOver(place, "Tides", "Moon");
    const turns = Array.from({ length: 90 }, (_, at) => turnOf(at));
    const { id: long } = chats.add({ title: "Sun", turns });
    await listed(long);
    const open = (chatId: string, turnId: string) =>
      store.chats.openSearchResult({ kind: "message", chatId, turnId });
    await open(long, "turn-3");
    expect(store.getSnapshot()).toMatchObject({
      turnTarget: { chatId: long, turnId: "turn-3" },
      visibleTurns: 87,
    });
    await Promise.all([open(long, "turn-4"), open(ids[1], "turn-1")]);
    expect(store.getSnapshot().turnTarget).toMatchObject({ chatId: ids[1] });
  },
);

test("the queue that is shown is that of the chat, as it was told last", async () => {
  const { program, store, ids } = await openOver("this computer", "Tides", "Moon");
  program.chats.pauseQueue(ids[0], true);
  program.chats.enqueue({ chatId: ids[0], text: "Why?" });
  const release = program.hold("queue:state");
  await store.chats.selectChat(ids[0]);
  program.chats.enqueue({ chatId: ids[0], text: "And?" });
  await program.told();
  release();
  await settled();
  const texts = () => store.getSnapshot().queueState?.items.map(({ text }) => text);
  expect(texts()).toEqual(["Why?", "And?"]);
  await store.chats.selectChat(ids[1]);
  await settled();
  expect(texts()).toEqual([]);
});

overBoth("in %s, the way back leads past chats that are gone", async (place) => {
  const { chats, store, ids, soon } = await openOver(place, "Tides", "Moon", "Sun");
  for (const id of ids) await store.chats.selectChat(id);
  chats.remove(ids[1]);
  const listed = () => store.getSnapshot().chats.map(({ id }) => id);
  await soon(() => expect(listed()).not.toContain(ids[1]));
  store.chats.stepNavigation(-1);
  expect(store.getSnapshot()).toMatchObject({ selected: ids[0], notice: null });
});

test("a window that a notice has opened leads to what the notice is about", async () => {
  const { main, program, reopen } = await openPageStore();
  const { id } = program.chats.add({ title: "Tides", turns: [turnOf(1), turnOf(2)] });
  const targets = [
    { chatId: id, requestId: "bot-action-1" },
    { chatId: id, turnId: "turn-1" },
  ];
  main.answer({ "notifications:take-target": () => (targets.pop() as never) ?? null });
  const store = await reopen();
  await settled();
  expect(store.getSnapshot().turnTarget).toMatchObject({ chatId: id, turnId: "turn-1" });
  await store.chats.takeNotificationTarget();
  expect(store.getSnapshot().preparedActionId).toBe("1");
});

test("what was begun with a model that has been put away goes on with one that is offered", async () => {
  const { store, ids } = await openOver("this computer", "Tides", "Moon");
  await store.agents.changeChat({ model: "gemini-4-neon" });
  store.composer.setDraft("Why?");
  await store.chats.selectChat(ids[0]);
  await store.settings.updatePreferences({ enabledModels: ["gemini-4-hydrogen"] });
  store.chats.stepNavigation(-1);
  const { draft, config } = store.getSnapshot();
  expect([draft, config.model]).toEqual(["Why?", "gemini-4-hydrogen"]);
});

overBoth(
  "in %s, a link that comes before anybody has signed in is followed afterwards",
  async (place) => {
    const { main, program, store, ids, soon } = await openOver(place, "Tides", "Moon");
    const followLater = async (
      link: Parameters<typeof main.tell<"app:deep-link">>[1],
      shown: object,
    ) => {
      await program.signOut();
      await main.tell("app:deep-link", link);
      await program.signIn();
      await soon(() => expect(store.getSnapshot()).toMatchObject(shown));
    };
    await followLater({ kind: "chat", chatId: ids[1] }, { selected: ids[1], notice: null });
    const settings = { settingsOpen: true, settingsTab: "models" };
    await followLater({ kind: "settings", tab: "models" }, settings);
  },
);

overBoth(
  "a link to a chat that is gone from %s says so, and everything stays as it was",
  async (place) => {
    const { main, chats, store, ids, soon } = await openOver(place, "Tides");
    await store.chats.selectChat(ids[0]);
    store.composer.setDraft("Why?");
    await main.tell("app:deep-link", { kind: "chat", chatId: "gone" });
    const notice = { message: "error.chatNotFound", error: true };
    const asBefore = { selected: ids[0], draft: "Why?", notice };
    await soon(() => expect(store.getSnapshot()).toMatchObject(asBefore));
    // One that the page hasn't heard of yet is there all the same.
    const { id } = chats.add({ title: "Moon", turns: [turnOf(1)] });
    await main.tell("app:deep-link", { kind: "chat", chatId: id });
    await soon(() => expect(store.getSnapshot()).toMatchObject({ selected: id, notice: null }));
  },
);
