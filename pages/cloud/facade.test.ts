import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import type { WorkspaceController } from "../workspace/store/workspace-controller.ts";

const all = serviceForTests();
let computer: CloudComputer;

beforeEach(() => {
  computer = new CloudComputer(all.service);
});
afterEach(() => {
  computer.close();
  vi.unstubAllGlobals();
});

/** What the chat that is shown says, line by line. */
const shown = (store: WorkspaceController) =>
  store
    .getSnapshot()
    .chat?.turns.flatMap(({ items }) => items.map(({ text, displayText }) => displayText ?? text));

/** Waits while the service tells all pages what has changed, which it does from time to time. */
const told = (check: () => void) =>
  vi.waitFor(async () => {
    await all.clock.pass(250);
    check();
  });

async function write(store: WorkspaceController, text: string): Promise<void> {
  store.composer.setDraft(text);
  await store.sending.send();
}

test("a chat is written, answered, read again without a network, and continued elsewhere", async () => {
  const { ada } = all;
  const store = await computer.open();
  await write(store, "Where is the harbour?");
  const { selected, syncIssues = [] } = store.getSnapshot();
  expect(ada.chats.get(selected!).document.turns).toHaveLength(1);
  expect(syncIssues).toEqual([]);

  ada.chats.say(selected!, "Down ", "the hill.");
  await vi.waitFor(() => expect(shown(store)).toEqual(["Where is the harbour?", "Down the hill."]));
  ada.chats.end(selected!);
  await vi.waitFor(() => expect(store.getSnapshot().chat?.status).toBe("idle"));

  computer.close();
  computer.setOnline(false);
  const later = await computer.open(selected!);
  await vi.waitFor(() => expect(shown(later)).toEqual(["Where is the harbour?", "Down the hill."]));

  const other = new CloudComputer(all.service);
  const elsewhere = await other.open(selected!);
  await vi.waitFor(() => expect(shown(elsewhere)).toHaveLength(2));
  await write(elsewhere, "And the station?");
  ada.chats.say(selected!, "Up the hill.");
  ada.chats.end(selected!);
  computer.setOnline(true);
  await vi.waitFor(() =>
    expect(shown(later)?.slice(2)).toEqual(["And the station?", "Up the hill."]),
  );
  other.close();
});

const waiting = (now: WorkspaceController) =>
  now.getSnapshot().queueState?.items.map(({ text }) => text);
const states = (now: WorkspaceController) =>
  now.getSnapshot().chat?.turns.map(({ status }) => status);
const texts = (id: string) =>
  all.ada.chats.get(id).document.turns.map(({ items }) => items[0]?.text);

test("messages written offline are kept, shown as waiting, and arrive one after the other", async () => {
  const { ada } = all;
  const store = await computer.open();
  await write(store, "One");
  const id = store.getSnapshot().selected!;
  ada.chats.end(id);
  await vi.waitFor(() => expect(store.getSnapshot().chat?.status).toBe("idle"));
  computer.setOnline(false);
  await write(store, "Two");
  await write(store, "Three");
  await vi.waitFor(() => expect(states(store)).toEqual(["completed", "queued", "queued"]));
  computer.close();

  const later = await computer.open(id);
  await vi.waitFor(() => expect(shown(later)).toEqual(["One", "Two", "Three"]));
  computer.setOnline(true);
  await vi.waitFor(() => expect(texts(id)).toEqual(["One", "Two"]));
  ada.chats.end(id);
  await vi.waitFor(() => expect(texts(id)).toEqual(["One", "Two", "Three"]));
  const now = ["completed", "completed", "starting"];
  await vi.waitFor(() => expect(states(later)).toEqual(now), 10_000);
  expect(shown(later)).toEqual(["One", "Two", "Three"]);
});

test.each([
  { what: "refused", becomes: "the draft of its chat" },
  { what: "for a chat that is gone", becomes: "a draft of its own" },
])("a waiting message that is $what becomes $becomes", async ({ what }) => {
  const { ada, service } = all;
  const { id } = ada.chats.add({ title: "Harbour" });
  const store = await computer.open(id);
  await vi.waitFor(() => expect(store.getSnapshot().chat?.id).toBe(id));
  computer.setOnline(false);
  await write(store, "Two");
  if (what === "refused") {
    service.strike({
      name: "refuses",
      at: "POST /v1/sessions/:chat/turns",
      value: "413 too_large",
    });
  } else ada.chats.remove(id);
  computer.setOnline(true);
  const drafts = () => computer.program.draftsOf(computer.main).filter(({ draft }) => draft);
  const selected = what === "refused" ? id : null;
  await told(() => expect(drafts()).toMatchObject([{ draft: "Two", selected }]));
  expect(await store.api?.chats?.refused?.()).toEqual([]);
});

test("a message for a chat at work waits at the service, and every device shows it", async () => {
  const { ada } = all;
  const store = await computer.open();
  await write(store, "One");
  const id = store.getSnapshot().selected!;
  const other = new CloudComputer(all.service);
  const elsewhere = await other.open(id);
  await write(store, "Two");
  await told(() => expect([waiting(store), waiting(elsewhere)]).toEqual([["Two"], ["Two"]]));
  ada.chats.end(id);
  await vi.waitFor(() => expect(texts(id)).toEqual(["One", "Two"]));
  await told(() => expect([waiting(store), waiting(elsewhere)]).toEqual([[], []]));
  other.close();
});

test("two computers write to one chat at the same moment, and both messages go out", async () => {
  const { ada } = all;
  const { id } = ada.chats.add({ title: "Harbour" });
  const store = await computer.open(id);
  const other = new CloudComputer(all.service);
  const elsewhere = await other.open(id);
  await Promise.all([write(store, "One"), write(elsewhere, "Two")]);
  const notices = [store, elsewhere].map((each) => each.getSnapshot().notice);
  expect(notices).toEqual([null, null]);
  ada.chats.end(id);
  await told(() => expect(new Set(texts(id))).toEqual(new Set(["One", "Two"])));
  other.close();
});

test("nothing of an account reaches the page of the next one", async () => {
  const { ada, service } = all;
  const { id } = ada.chats.add({ title: "Harbour" });
  const store = await computer.open(id);
  await vi.waitFor(() => expect(store.getSnapshot().chat?.id).toBe(id));
  service.account("ben").chats.add({ title: "Station" });
  const heard: string[] = [];
  await computer.program.signIn("ben");
  store.api?.chats?.onEvent?.((event) => heard.push(JSON.stringify(event)));
  ada.chats.send(id, { text: "Secret" });
  const titles = () => store.getSnapshot().chats.map(({ title }) => title);
  await vi.waitFor(() => expect(titles()).toContain("Station"));
  expect(titles()).not.toContain("Harbour");
  expect(heard.filter((event) => event.includes(id) || event.includes("Secret"))).toEqual([]);
  expect(store.getSnapshot().chat).toBeNull();
});

test("a chat that is renamed or deleted on one device is so on the other", async () => {
  const { ada } = all;
  const { id } = ada.chats.add({ title: "Harbour" });
  const store = await computer.open(id);
  const other = new CloudComputer(all.service);
  const elsewhere = await other.open();
  const titles = () => elsewhere.getSnapshot().chats.map(({ title }) => title);
  await vi.waitFor(() => expect(titles()).toContain("Harbour"));
  await store.chatList.renameChat(id, "Port");
  await told(() => expect(titles()).toContain("Port"));
  await elsewhere.chats.deleteChat(id);
  await told(() => expect(store.getSnapshot().selected).toBeNull());
  expect(store.getSnapshot().notice?.message).toBe("local.chat.deletedElsewhere");
  expect(computer.titles.at(-1)).toBeNull();
  other.close();
});

test("a chat goes on after the service was away in mid-turn", async () => {
  const { ada, service } = all;
  const store = await computer.open();
  await write(store, "Where is the harbour?");
  const id = store.getSnapshot().selected!;
  const item = ada.chats.item(id, { type: "agentMessage", text: "", status: "inProgress" });
  ada.chats.grow(id, item, "Down ");
  await vi.waitFor(() => expect(shown(store)?.at(-1)).toBe("Down "));
  await service.leave();
  ada.chats.grow(id, item, "the ");
  await service.back();
  ada.chats.grow(id, item, "hill.");
  ada.chats.end(id);
  await vi.waitFor(() => expect(shown(store)?.at(-1)).toBe("Down the hill."), 10_000);
  ada.chats.send(id, { text: "And the station?" });
  await vi.waitFor(() => expect(shown(store)?.at(-1)).toBe("And the station?"), 10_000);
});
