import { expect, test, vi } from "vitest";
import { CloudComputer } from "../../../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../../../tests/doubles/workspace-service/service-for-tests.ts";

const all = serviceForTests();

/** In a chat in which something was said, beside an assistant called Fern. */
async function open() {
  const { ada, service } = all;
  const fern = ada.assistants.add({ name: "fern", slug: "fern" }).primaryChatId;
  ada.chats.send("chat", { text: "The beans are yellow." });
  ada.chats.say("chat", "Too wet.");
  ada.chats.end("chat");
  const store = await new CloudComputer(service).open("chat");
  await vi.waitFor(() => expect(store.getSnapshot().personalBots).toHaveLength(1));
  await vi.waitFor(() => expect(store.getSnapshot().chat?.turns).toHaveLength(1));
  return { store, service, fern, turns: () => ada.chats.get(fern).turns };
}

test("a message that begins with an assistant's name goes there, with what was said here", async () => {
  const { store, fern, turns } = await open();
  store.composer.setDraft("@Fern When do I water?");
  await store.sending.send();
  expect(store.getSnapshot()).toMatchObject({ selected: fern, draft: "" });
  const [turn] = turns();
  expect(turn?.items[0]).toMatchObject({ displayText: "When do I water?" });
  expect(turn?.items[0]?.text).toContain('{"role":"assistant","text":"Too wet."}');
});

test("the text stays until the service has it, and arrives once", async () => {
  const { store, service, turns } = await open();
  service.strike({ name: "refuses", value: 402, at: "POST /v1/sessions/:chat/turns" });
  store.composer.setDraft("@Fern Water?");
  await store.sending.send();
  expect(store.getSnapshot()).toMatchObject({ draft: "@Fern Water?", notice: { error: true } });
  await store.sending.send();
  expect(turns()).toHaveLength(1);
});

test.each([
  ["@Fern ", "@Fern ", "error.emptyMessage"],
  ["@Ferny Water?", "", undefined],
])("%j goes to no assistant, and leaves %j", async (draft, left, notice) => {
  const { store, turns } = await open();
  store.composer.setDraft(draft);
  await store.sending.send();
  expect(turns()).toEqual([]);
  expect(store.getSnapshot()).toMatchObject({ selected: "chat", draft: left });
  expect(store.getSnapshot().notice?.message).toBe(notice);
});

test("an assistant is also called by its name in addresses", async () => {
  const { store, turns } = await open();
  all.ada.assistants.add({ name: "Fern", slug: "fern-2" });
  await store.assistants.refreshPersonalBots();
  store.composer.setDraft("@fern-2 Water?");
  await store.sending.send();
  expect(turns()).toEqual([]);
  expect(store.getSnapshot().selected).toBe(store.getSnapshot().personalBots.at(-1)?.primaryChatId);
});
