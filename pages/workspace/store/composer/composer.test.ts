import { expect, test, vi } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";

const fileOf = (id: string) => ({ id, name: id, path: `/${id}`, kind: "file" as const, size: 1 });

test("what was sent leaves the composer; what was written since stays", async () => {
  const { store } = await openPageStore();
  const { composer, getSnapshot } = store;
  composer.change(composer.session, { draft: "Why?", attachments: [fileOf("a")] });
  const sent = composer.capture();
  composer.setDraft("Why? And");
  composer.change(composer.session, { attachments: [fileOf("a"), fileOf("b")] });
  composer.complete(sent);
  expect(getSnapshot()).toMatchObject({ draft: "And", attachments: [{ id: "b" }] });
  composer.complete(composer.capture());
  expect(getSnapshot()).toMatchObject({ draft: "", attachments: [] });
});

test.each([
  ["another one comes back before it", ["Why?"], "One"],
  ["somebody writes on, too", ["Why? And"], "One\nAnd"],
  ["it is replaced by words that begin alike", ["", "Why? No"], "One\nWhy? No"],
])("what was sent is found in the composer when %s", async (_what, texts, left) => {
  const { store } = await openPageStore();
  const { composer, getSnapshot } = store;
  composer.setDraft("Why?");
  const sent = composer.capture();
  for (const text of texts) composer.setDraft(text);
  composer.giveBack(composer.session, { draft: "One", attachments: [] });
  composer.complete(sent);
  expect(getSnapshot().draft).toBe(left);
});

test("a message that comes back stands before what was written meanwhile, once, wherever the user is", async () => {
  const { program, store } = await openPageStore();
  const { id } = program.chats.add({ title: "Tides" });
  await store.chatList.refreshList();
  const { session } = store.composer;
  store.composer.setDraft("And how?");
  await store.chats.selectChat(id);
  for (const attachments of [[fileOf("a")], []]) {
    store.composer.giveBack(session, { draft: "Why?", attachments });
  }
  expect(store.getSnapshot().draft).toBe("");
  store.chats.stepNavigation(-1);
  expect(store.getSnapshot()).toMatchObject({
    draft: "Why?\nAnd how?",
    attachments: [{ id: "a" }],
  });
});

test("files go to the message that they were meant for, and an empty chat for them doesn't stay", async () => {
  const { main, program, store } = await openPageStore();
  const { id } = program.chats.add({ title: "Tides" });
  await store.chatList.refreshList();
  const { session } = store.composer;
  const release = program.hold("chats:attach");
  const attaching = store.composer.attachFiles(["/notes.txt"]);
  await settled();
  await store.chats.selectChat(id);
  release();
  await attaching;
  expect(store.getSnapshot().attachments).toEqual([]);
  expect(session).toMatchObject({ selected: null, attachments: [{ path: "/notes.txt" }] });
  expect(store.getSnapshot().chats).toHaveLength(1);

  main.answer({ "chats:attach": () => [] });
  store.chats.newChat();
  const count = program.chats.records.size;
  await store.composer.attachFiles();
  await settled();
  expect(program.chats.records.size).toBe(count);
});

test("two files at once need one chat, and a failure of one leaves the other", async () => {
  const { main, program, store } = await openPageStore();
  program.next("chats:attach", "refused");
  await Promise.all([store.composer.attachFiles(["/a"]), store.composer.attachFiles(["/b"])]);
  await settled();
  expect(main.howOften("chats:create")).toBe(1);
  const { attachments, stagedChatId, notice } = store.getSnapshot();
  expect([attachments.map(({ path }) => path), notice?.error]).toEqual([["/b"], true]);
  expect(program.chats.records.has(stagedChatId ?? "")).toBe(true);
  store.composer.removeAttachment(attachments[0]?.id ?? "");
  await vi.waitFor(() => expect(program.chats.records.size).toBe(0));
});

test("whoever deletes a mention no longer wants its file, but still the chat that it named", async () => {
  const { program, store } = await openPageStore();
  const { composer, getSnapshot } = store;
  const mention = (kind: "file" | "conversation", token: string) =>
    composer.addContextReference({ id: token, kind, label: token }, { kind, token });
  composer.setDraft("See @a, @b and @c");
  await Promise.all([mention("file", "@a"), mention("conversation", "@b")]);
  const release = program.hold("chats:context-reference");
  const late = mention("file", "@c");
  await settled();
  const names = () => getSnapshot().attachments.map(({ name }) => name);
  expect(names()).toEqual(["@a", "@b", "@c"]);
  composer.setDraft("See @a");
  release();
  await late;
  expect(names()).toEqual(["@a", "@b"]);

  program.next("chats:context-reference", "refused");
  composer.setDraft("See @a and @d");
  await mention("file", "@d");
  expect(getSnapshot().attachments.at(-1)).toMatchObject({ name: "@d", unavailable: true });
});

test("without its file a mention goes, and nothing that only begins like it", async () => {
  const { store } = await openPageStore();
  const { composer, getSnapshot } = store;
  composer.setDraft("See @a.tsx and @a.ts now");
  const file = { id: "a.ts", label: "a.ts", path: "/a.ts", kind: "file" as const };
  await composer.addContextReference(file, { kind: "file", token: "@a.ts" });
  composer.removeAttachment(getSnapshot().attachments[0]?.id ?? "");
  expect(getSnapshot()).toMatchObject({ draft: "See @a.tsx and  now", attachments: [] });
});
