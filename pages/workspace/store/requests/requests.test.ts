import { expect, test } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";

async function openWithRequest(method = "item/tool/requestApproval") {
  const opened = await openPageStore();
  const { program, store } = opened;
  const { id } = program.chats.add({ title: "Tides" });
  program.chats.send(id, { text: "Why?" });
  const request = program.chats.ask(id, method);
  await store.chats.selectChat(id);
  return { ...opened, id, request };
}

test("a request stays until its answer has arrived, and then for good", async () => {
  const { program, store, request } = await openWithRequest();
  program.next("chats:answer", "refused");
  const answer = { decision: "accept" } as const;
  await expect(store.requests.answerRequest(request.id, answer)).rejects.toThrow("lost");
  expect(store.getSnapshot()).toMatchObject({ requests: [request], notice: { error: true } });
  await store.requests.answerRequest(request.id, answer);
  program.tell({ type: "request", request });
  await settled();
  expect(store.getSnapshot().requests).toEqual([]);
});

test("a request whose end was missed goes when its chat is read again", async () => {
  const { main, store, id } = await openWithRequest();
  expect(store.getSnapshot().requests).toHaveLength(1);
  const { get } = store.api?.chats ?? {};
  const answer = await get?.(id);
  main.answer({ "chats:get": () => ({ ...answer, requests: [] }) as never });
  await store.chats.selectChat(id);
  expect(store.getSnapshot().requests).toEqual([]);
});

test("who doesn't want to answer a question ends the turn", async () => {
  const { main, program, store, id, request } = await openWithRequest("item/tool/requestUserInput");
  await store.requests.declineRequest(request);
  expect(main.howOften("chats:answer")).toBe(0);
  expect(program.chats.get(id).turns[0]?.status).toBe("interrupted");
  expect(store.getSnapshot().requests).toEqual([]);
});
