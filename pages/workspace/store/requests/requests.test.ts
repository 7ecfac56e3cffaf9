import { expect, test } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { overBoth, type Place } from "../../../../tests/doubles/chat-keepers.ts";
import { openPageStore, openPageStoreOver } from "../../../../tests/doubles/page-store.ts";

async function openWithRequest(place: Place, method = "item/tool/requestApproval") {
  const opened = await openPageStoreOver(place);
  const { chats, store, soon } = opened;
  const { id } = chats.add({ title: "Tides" });
  chats.send(id, { text: "Why?" });
  const request = chats.ask(id, method);
  await store.chats.selectChat(id);
  await soon(() => expect(store.getSnapshot().requests).toMatchObject([{ id: request.id }]));
  return { ...opened, id, request };
}

overBoth("a request in %s stays until its answer has arrived", async (place) => {
  const { chats, id, next, store, request, soon } = await openWithRequest(place);
  next("answer", "refused");
  const answer = { decision: "accept" } as const;
  await expect(store.requests.answerRequest(request.id, answer)).rejects.toThrow(/lost|failed/);
  const still = { requests: [{ id: request.id }], notice: { error: true } };
  expect(store.getSnapshot()).toMatchObject(still);
  await store.requests.answerRequest(request.id, answer);
  expect(store.getSnapshot().requests).toEqual([]);
  chats.say(id, "Because of the moon.");
  await soon(() => expect(store.getSnapshot().chat?.status).toBe("running"));
  expect(store.getSnapshot().requests).toEqual([]);
});

test("old news of a request that was answered don't bring it back", async () => {
  const { program, store } = await openPageStore();
  const { id } = program.chats.add({ title: "Tides" });
  program.chats.send(id, { text: "Why?" });
  const request = program.chats.ask(id, "item/tool/requestApproval");
  await store.chats.selectChat(id);
  await store.requests.answerRequest(request.id, { decision: "accept" });
  program.tell({ type: "request", request });
  await settled();
  expect(store.getSnapshot().requests).toEqual([]);
});

test("a request whose end was missed goes when its chat is read again", async () => {
  const { main, store, id } = await openWithRequest("this computer");
  expect(store.getSnapshot().requests).toHaveLength(1);
  const { get } = store.api?.chats ?? {};
  const answer = await get?.(id);
  main.answer({ "chats:get": () => ({ ...answer, requests: [] }) as never });
  await store.chats.selectChat(id);
  expect(store.getSnapshot().requests).toEqual([]);
});

overBoth("who doesn't want to answer a question of %s ends the turn", async (place) => {
  const { chats, store, id, soon } = await openWithRequest(place, "item/tool/requestUserInput");
  const [request] = store.getSnapshot().requests;
  await store.requests.declineRequest(request!);
  await soon(() => expect(chats.get(id).turns[0]?.status).toBe("interrupted"));
  expect(store.getSnapshot().requests).toEqual([]);
});
