import { expect, test } from "vitest";
import { summary } from "../plain-client.ts";
import { serviceForTests } from "../service-for-tests.ts";

const all = serviceForTests();

async function open() {
  const socket = await all.client.open("stream");
  await socket.next("session.authenticated");
  return socket;
}

test.for<[knows: string, afterSeq: number, comes: (number | string)[]]>([
  ["the first event", 1, [2, 3]],
  ["all of them", 3, []],
  ["nothing", 0, ["snapshot"]],
  ["more than there is", 9, ["snapshot"]],
  ["what isn't kept any longer", 2, ["snapshot"]],
])("who knows %s hears what they have missed", async ([knows, afterSeq, comes]) => {
  const chat = all.ada.chats.get("chat");
  for (const title of ["One", "Two", "Three"]) chat.update({ title });
  if (knows.startsWith("what isn't")) chat.forget();
  const socket = await open();
  socket.send({ type: "session.subscribe", chatId: "chat", afterSeq });
  socket.send({ type: "session.subscribe", chatId: "none", afterSeq: 0 });
  await socket.next("session.error");
  const heard = socket.messages.filter(({ chatId }) => chatId === "chat");
  expect(heard.map(({ seq, snapshot }) => (snapshot ? "snapshot" : seq))).toEqual(comes);
});

test("pages hear of many changes at once, and of the last one always", async () => {
  const socket = await open();
  await all.clock.pass(1000);
  const told = () => socket.messages.filter(({ type }) => type === "workspace.changed").length;
  const before = told();
  for (const title of ["One", "Two", "Three"]) all.ada.chats.get("chat").update({ title });
  await all.clock.pass(1000);
  await expect.poll(told).toBe(before + 2);
});

test("a page that nobody looks at is sent away, and its ticket doesn't wait for ever", async () => {
  const socket = await open();
  await all.clock.pass(11 * 60_000);
  expect(await socket.closed).toBe(4001);
  const { data } = await all.client.ask("POST /v1/workspace/socket-ticket");
  await all.clock.pass(61_000);
  expect(await (await all.client.open("stream", data.ticket)).closed).toBe(4003);
});

test("the list of chats comes in pages, with what is gone at its end", async () => {
  for (let count = 0; count < 250; count += 1) all.ada.chats.add({ id: `chat-${count}` });
  const { data: first } = await all.client.ask("GET /v1/sessions");
  expect([first.chats.length, first.more]).toEqual([200, true]);
  all.ada.chats.remove("chat");
  all.ada.chats.get("chat-0").update({ title: "Harbour" });
  const { data: rest } = await all.client.ask(`GET /v1/sessions?cursor=${first.cursor}`);
  expect([rest.chats.length, rest.chats.at(-1).title]).toEqual([52, "Harbour"]);
  expect([rest.removed, rest.more]).toEqual([["chat"], false]);
  // A chat that is made again is there, whatever was before.
  await all.client.ask("PUT /v1/sessions/chat", summary("chat"), { "Idempotency-Key": "chat" });
  const { data: last } = await all.client.ask(`GET /v1/sessions?cursor=${first.cursor}`);
  expect([last.removed, last.chats.at(-1).id]).toEqual([[], "chat"]);
});
