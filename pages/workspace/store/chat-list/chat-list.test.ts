import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { expect, test } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { overBoth, type Place } from "../../../../tests/doubles/chat-keepers.ts";
import { openPageStore, openPageStoreOver } from "../../../../tests/doubles/page-store.ts";
import { movedBeside, withFirst } from "./pin-order.ts";

async function openOver(place: Place, title = "Tides") {
  const opened = await openPageStoreOver(place);
  const { id } = opened.chats.add({ title });
  await opened.listed(id);
  await opened.store.chats.selectChat(id);
  const titles = () => opened.rows().map((row) => row.title);
  return { ...opened, id, titles };
}

test("of several models chosen in a row, the first and the last are written", async () => {
  const { main, store, id } = await openOver("this computer");
  const models = ["a", "b", "c"];
  const writing = models.map((model) => store.chatList.updateChatMetadata(id, { model }));
  expect(store.getSnapshot().chat?.model).toBe("c");
  await Promise.all(writing);
  const updates = main.asked.filter(({ channel }) => channel === "chats:update");
  expect(updates.map(({ args }) => args[1])).toEqual([{ model: "a" }, { model: "c" }]);
  expect(store.getSnapshot().chat?.model).toBe("c");
});

overBoth(
  "what %s refuses is taken back where it stood, with a reason, and nothing newer",
  async (place) => {
    const { next, store, id, titles } = await openOver(place);
    const shown = () => {
      const { chat } = store.getSnapshot();
      return [chat?.title, titles()[0], chat?.model];
    };
    next("update", "refused");
    const renaming = store.chatList.renameChat(id, " Moon ");
    expect(shown()[0]).toBe("Moon");
    const choosing = store.chatList.updateChatMetadata(id, { model: "b" });
    await expect(renaming).rejects.toThrow(/lost|failed/);
    expect(store.getSnapshot().notice?.error).toBe(true);
    await choosing;
    expect(shown()).toEqual(["Tides", "Tides", "b"]);

    next("update", "refused");
    await expect(store.chatList.updateChatMetadata(id, { model: "c" })).rejects.toThrow(
      /lost|failed/,
    );
    expect([shown()[2], store.chatList.isSelectionUnconfirmed(id)]).toEqual(["b", true]);
  },
);

test("a page that has closed waits for no change any more", async () => {
  const { program, store, id } = await openOver("this computer");
  const release = program.hold("chats:update");
  const renaming = store.chatList.renameChat(id, "Moon");
  const written = store.chatList.written(id);
  store.destroy();
  release();
  await renaming;
  expect(await written).toBeUndefined();
});

overBoth(
  "a chat deleted in %s is gone at once, and back in its place if it had to stay",
  async (place) => {
    const { chats, next, store, id, titles, listed } = await openOver(place);
    await listed(chats.add({ title: "Newer" }).id);
    store.composer.setDraft("Why?");
    next("delete", "refused");
    const deleting = store.chats.deleteChat(id);
    expect([titles(), store.getSnapshot().selected]).toEqual([["Newer"], null]);
    await expect(deleting).rejects.toThrow(/lost|failed/);
    expect(titles()).toEqual(["Newer", "Tides"]);
    expect(store.getSnapshot()).toMatchObject({ selected: id, draft: "Why?" });

    // The answer is lost, but everybody has heard that the chat is gone.
    next("delete", "lost");
    await store.chats.deleteChat(id);
    expect([titles(), store.getSnapshot().draft]).toEqual([["Newer"], ""]);
  },
);

test("empty chats aren't listed, and old ones that nobody needs are deleted once", async () => {
  const { main, program, store } = await openPageStore();
  const [old, fresh] = ["2020-01-01T00:00:00.000Z", new Date().toISOString()];
  const orphan = program.chats.add({ createdAt: old });
  program.chats.add({ createdAt: fresh });
  program.chats.add({ createdAt: old, pinned: true });
  program.next("chats:delete", "refused");
  const deleted = () => main.asked.filter(({ channel }) => channel === "chats:delete");
  for (const count of [1, 2, 2]) {
    await store.chatList.refreshList();
    await settled();
    expect(deleted()).toHaveLength(count);
  }
  expect(deleted()[0]?.args).toEqual([orphan.id, { onlyEmptyDraft: true }]);
  expect(store.getSnapshot().chats).toMatchObject([{ pinned: true }]);
});

overBoth(
  "in %s, pinning a chat gives every pinned one its place; a failure takes it back",
  async (place) => {
    const { chats, next, store, id, listed } = await openOver(place);
    const other = chats.add({ title: "Moon", pinned: true });
    await listed(other.id);
    await store.chatList.togglePin(id);
    const both = [`chat:${other.id}`, `chat:${id}`];
    expect(store.getSnapshot().pinnedOrder).toEqual(both);
    next("update", "refused");
    const unpinning = store.chatList.togglePin(other.id);
    store.chatList.toggleProjectPin("prj_sea");
    await expect(unpinning).rejects.toThrow(/lost|failed/);
    expect(store.getSnapshot().pinnedOrder).toEqual([...both, "project:prj_sea"]);
    await store.chatList.togglePin(other.id);
    expect(store.getSnapshot().pinnedOrder).toEqual([`chat:${id}`, "project:prj_sea"]);
  },
);

const group = ["a", "b", "c"];
test.each([
  ["before another", movedBeside(group, "c", "a", "before"), ["c", "a", "b"]],
  ["behind another", movedBeside(group, "a", "b", "after"), ["b", "a", "c"]],
  ["beside itself", movedBeside(group, "a", "a", "after"), group],
  ["to the top", withFirst(group, ["c"]), ["c", "a", "b"]],
])("an entry that is moved %s", (_where, moved, expected) => expect(moved).toEqual(expected));

test("old news of a chat bring back neither its old title nor a deleted chat, also after a sign-out", async () => {
  const { program, store, id } = await openOver("this computer");
  const titles = () => store.getSnapshot().chats.map(({ title }) => title);
  const tellOld = async (event: WorkbenchEvent) => {
    program.tell(event);
    await program.told();
    await settled();
  };
  const old = program.chats.tell(program.chats.get(id));
  await store.chatList.renameChat(id, "Moon");
  await tellOld(old);
  expect([titles(), store.getSnapshot().chat?.title]).toEqual([["Moon"], "Moon"]);

  program.chats.delete(id);
  await tellOld(old);
  expect(titles()).toEqual([]);
  await program.signOut();
  await program.signIn();
  await tellOld(old);
  expect(titles()).toEqual([]);
});

test("who signs in next hears nothing of what failed for the last one", async () => {
  const { program, store, id } = await openOver("this computer");
  const project = "prj_a";
  program.projects.push({ id: project, name: "A", cwd: "/a", createdAt: "" });
  await store.projects.refreshProjects();
  store.chatList.toggleProjectPin(project);
  await store.chatList.togglePin(id);
  program.next("chats:update", "lost");
  program.next("projects:remove", "lost");
  const releases = [program.hold("chats:update"), program.hold("projects:remove")];
  const changes = [store.chatList.togglePin(id), store.projects.removeProject(project)];
  await program.signOut();
  await program.signIn("ben");
  await settled();
  const { pinnedOrder } = store.getSnapshot();
  for (const release of releases) release();
  await Promise.allSettled(changes);
  expect(store.getSnapshot()).toMatchObject({ notice: null, pinnedProjects: [], pinnedOrder });
});
