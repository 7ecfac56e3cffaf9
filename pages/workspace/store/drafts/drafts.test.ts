import type { DraftChanges } from "@zundra/protocol/records/drafts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { overBoth, places } from "../../../../tests/doubles/chat-keepers.ts";
import { openPageStore, openPageStoreOver } from "../../../../tests/doubles/page-store.ts";

beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

const passed = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);
const clientMessageId = "5f3cbf0e-0000-4000-8000-000000000001";

test("every edit goes out at once, with what it changed alone", async () => {
  const { main, program, store } = await openPageStore();
  const { id } = program.chats.add({ title: "Tides" });
  await store.chatList.refreshList();
  store.composer.setDraft("Dear");
  store.composer.setDraft("Dear Ben");
  await store.chats.selectChat(id);
  store.composer.setDraft("Why?");

  const saves = main.asked.filter(({ channel }) => channel === "drafts:save");
  const changes = saves.map(({ args }) => args[0] as DraftChanges);
  expect(changes.map(({ changed }) => changed.map(({ draft }) => draft))).toEqual([
    ["Dear"],
    ["Dear Ben"],
    [""],
    ["Why?"],
  ]);
  expect(changes.at(-1)).toMatchObject({
    currentKey: `work:${id}`,
    keys: ["work:new", `work:${id}`],
  });
});

test("of a long draft only what has changed goes out, and everything once something was missed", async () => {
  const { main, program, store } = await openPageStore();
  const letter = "Dear Ben, ".repeat(1000);
  const sizes: number[] = [];
  const write = async (text: string) => {
    store.composer.setDraft(text);
    await passed(1);
    sizes.push(JSON.stringify(main.asked.at(-1)?.args).length);
    expect(program.draftsOf(main)).toMatchObject([{ draft: text }]);
  };
  await write(letter);
  await write(`${letter}Bye`);
  await write(`Oh ${letter}Bye`);
  program.next("drafts:save", "refused");
  await write(`${letter}Bye!`);
  expect(sizes.map((size) => size > letter.length)).toEqual([true, false, false, true]);
});

test("a draft that couldn't be saved is tried again, later each time, until all is saved", async () => {
  const { main, program, store } = await openPageStore();
  program.next("drafts:save", ...Array.from({ length: 6 }, () => "refused" as const));
  store.composer.setDraft("Dear Ben");
  await passed(0);
  const { draftSaveErrors } = store.getSnapshot();
  expect(draftSaveErrors).toEqual([{ key: "work:new", message: "drafts.saveFailed" }]);
  const attempts = [];
  for (const wait of [1, 3, 10, 30, 30, 30]) {
    await passed(wait - 0.1);
    const before = main.howOften("drafts:save");
    await passed(0.1);
    attempts.push([wait, main.howOften("drafts:save") - before]);
  }
  expect(attempts).toEqual([1, 3, 10, 30, 30, 30].map((wait) => [wait, 1]));
  expect(store.getSnapshot().draftSaveErrors).toEqual([]);
  expect(program.draftsOf(main)).toMatchObject([{ draft: "Dear Ben" }]);
});

test("what is too large to be saved is told for as long as it is so, and not tried again", async () => {
  const { main, store } = await openPageStore();
  const problem = { key: "work:new", part: "files", saved: 100, count: 101 } as const;
  main.answer({ "drafts:save": () => ({ saved: true, problems: [problem] }) });
  store.composer.setDraft("Dear Ben");
  await passed(60);
  const errors = [{ key: "work:new", message: "local.draft.files" }];
  expect(store.getSnapshot().draftSaveErrors).toEqual(errors);
  expect(main.howOften("drafts:save")).toBe(1);
  main.answer({ "drafts:save": () => ({ saved: true, problems: [] }) });
  store.composer.setDraft("Dear Eve");
  await passed(0);
  expect(store.getSnapshot().draftSaveErrors).toEqual([]);
});

overBoth(
  "with chats in %s, saved drafts that can't be read are told, and read before anything is written over them",
  async (place) => {
    const { main, program, store, reopen } = await openPageStoreOver(place);
    store.composer.setDraft("Dear Ben");
    store.destroy();
    program.next("drafts:load", "refused");
    const next = await reopen();
    expect(next.getSnapshot().notice).toMatchObject({ message: "drafts.loadFailed", error: true });
    next.composer.setDraft("Dear Eve");
    await passed(1);
    const drafts = program.draftsOf(main).map(({ draft }) => draft);
    expect([drafts.toSorted(), next.getSnapshot().draft]).toEqual([
      ["Dear Ben", "Dear Eve"],
      "Dear Eve",
    ]);
  },
);

overBoth(
  "with chats in %s, other fields hold after a reload what was typed there, but for secrets",
  async (place) => {
    const { program, store, reopen } = await openPageStoreOver(place);
    program.next("drafts:save", "refused");
    store.drafts.fields.set("edit", "Wh");
    store.drafts.fields.set("edit", "Why");
    store.drafts.fields.set("form", { key: "1234" }, true);
    store.drafts.fields.set("done", "Sent");
    store.drafts.fields.delete("done");
    await passed(1);
    store.destroy();
    const { fields } = (await reopen()).drafts;
    expect(["edit", "form", "done"].map((name) => fields.get(name))).toEqual([
      "Why",
      undefined,
      undefined,
    ]);
  },
);

test.each(
  places.flatMap((place) => [
    [place, "comes back, and says so for a while", false] as const,
    [place, "goes on in its chat if it has arrived", true] as const,
  ]),
)("after a reload, a message on its way to %s %s", async (place, _what, hasArrived) => {
  const { main, program, chats, store, reopen, soon } = await openPageStoreOver(place);
  const { id } = chats.add({ title: "Tides" });
  const { config, agent } = store.getSnapshot();
  const nowhere = { module: "work", selected: null, stagedChatId: null, projectId: null } as const;
  const common = { ...nowhere, agent, config, attachments: [] };
  const key = "work:new:pending-1";
  await main.pageApi().drafts.save({
    currentKey: "work:new",
    keys: ["work:new", key],
    changed: [
      { ...common, key: "work:new", draft: "" },
      { ...common, key, draft: "Why?", pending: true, clientMessageId, submissionChatId: id },
    ],
  });
  if (hasArrived) chats.send(id, { text: "Why?", clientMessageId });
  store.destroy();

  const next = await reopen();
  const shown = () => {
    const { draft, selected, draftRecovery } = next.getSnapshot();
    return { draft, selected, draftRecovery };
  };
  const recovered = { draft: "Why?", selected: id, draftRecovery: true };
  const arrived = { draft: "", selected: id, draftRecovery: false };
  await soon(() => expect(shown()).toEqual(hasArrived ? arrived : recovered));
  await passed(8);
  expect(shown()).toMatchObject({ draftRecovery: false });
  const drafts = program.draftsOf(main).map(({ draft }) => draft);
  expect(drafts.filter(Boolean)).toEqual(hasArrived ? [] : ["Why?"]);
});
