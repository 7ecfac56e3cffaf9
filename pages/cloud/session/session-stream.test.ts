import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudDevice } from "../../../tests/doubles/cloud-device.ts";
import { summary } from "../../../tests/doubles/workspace-service/plain-client.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import type { WorkspaceSessionClient } from "./session-client.ts";

const all = serviceForTests();
let desk: CloudDevice;
beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  desk = new CloudDevice(all.service);
});
afterEach(() => {
  desk.close();
  vi.useRealTimers();
});

const service = (): unknown => all.ada.chats.get("chat").toJSON();
const connections = () => all.service.heard("POST /v1/workspace/socket-ticket").length;
const told = (client: WorkspaceSessionClient, type: string) =>
  desk.told.get(client)!.filter((change) => change.type === type);

/** Lets no time pass in the page, as `expect.poll` does. */
async function until(isTrue: () => boolean): Promise<void> {
  while (!isTrue()) await new Promise(setImmediate);
}

const withOtherItem = (text: string) => text.replace(/"itemId":"[^"]*"/, '"itemId":"other"');

const titlesIn = async (client: WorkspaceSessionClient) =>
  (await client.documents.summaries()).map(({ title }) => title);

/** A window that shows the chat and hears what happens in it. */
async function follow(): Promise<WorkspaceSessionClient> {
  const client = await desk.open();
  await client.documents.get("chat");
  await expect.poll(() => all.service.heard("session.subscribe").length).toBeGreaterThan(0);
  return client;
}

function talk(): void {
  const { chats } = all.ada;
  chats.send("chat", { text: "Where is it?" });
  chats.say("chat", "Down ", "the ", "hill.");
  chats.ask("chat", "approve");
  chats.end("chat");
}

test.for(["twice", "missing", "swapped"] as const)(
  "a page has everything that happened, although events come %s",
  async (name) => {
    const client = await follow();
    all.service.strike({ name, at: "session.event", times: 2 });
    talk();
    await expect.poll(() => client.documents.live("chat")).toEqual(service());
    // What was on its way didn't make the service send it all over and over.
    expect(all.service.heard("session.subscribe").length).toBeLessThan(5);
    const cache = await client.cache;
    await expect.poll(() => cache.document("chat")).toEqual(service());
    expect(told(client, "error")).toEqual([]);
  },
);

test("what changes between a page's first look and its first connection is heard", async () => {
  all.service.strike({ name: "away", at: "POST /v1/workspace/socket-ticket" });
  const client = await desk.open();
  await expect.poll(() => titlesIn(client)).toHaveLength(1);
  all.ada.chats.add({ title: "Quay" });
  await all.clock.pass(1000);
  await vi.advanceTimersByTimeAsync(350);
  await expect.poll(() => titlesIn(client)).toContain("Quay");
  expect(told(client, "workspace")).toHaveLength(1);
});

test("a new chat that another window brings to the service is followed at once", async () => {
  const [one, other] = [await desk.open(), await desk.open()];
  await expect.poll(() => all.ada.pages.count).toBe(2);
  const { chat } = await one.outbox.create(summary("") as never, true);
  await other.documents.get(chat.id);
  const release = all.service.hold("create");
  void one.outbox.ensureCreated(chat.id);
  await all.clock.pass(1000);
  await expect.poll(() => other.stream.isWatched(chat.id)).toBe(true);
  release();
  all.ada.chats.send(chat.id, { text: "Where is it?" });
  await expect.poll(() => other.documents.live(chat.id)?.turns).toHaveLength(1);
});

test("a chat that nobody has opened for long is let go, and is up to date when somebody does", async () => {
  const client = await follow();
  client.documents.shown = "chat";
  const others = Array.from({ length: 25 }, () => all.ada.chats.add().id);
  for (const id of others) await client.documents.get(id);
  await expect.poll(() => client.stream.isWatched(others.at(-1)!)).toBe(true);
  const followed = ["chat", ...others].filter((id) => client.stream.isWatched(id));
  expect(followed).toEqual(["chat", ...others.slice(-19)]);
  all.ada.chats.send(others[0]!, { text: "Where is it?" });
  await client.documents.get(others[0]!);
  await expect.poll(() => client.documents.live(others[0]!)?.turns).toHaveLength(1);
});

test("a chat that was cut off elsewhere comes whole", async () => {
  talk();
  const client = await follow();
  all.ada.chats.get("chat").replace({ turns: [] });
  await expect.poll(() => client.documents.live("chat")).toEqual(service());
});

test("a lost connection is tried again, later each time, and nothing is missed", async () => {
  vi.spyOn(globalThis, "setTimeout");
  const client = await follow();
  await all.service.leave();
  talk();
  const waits = vi.mocked(setTimeout).mock.calls;
  for (const delay of [350, 700, 1400, 2800, 5600, 11_200, 22_400]) {
    await until(() => waits.some(([, wait]) => wait === delay));
    await vi.advanceTimersByTimeAsync(delay);
  }
  await all.service.back();
  await vi.advanceTimersByTimeAsync(30_000);
  await expect.poll(() => client.documents.live("chat")).toEqual(service());
  expect(told(client, "reconnected")).toHaveLength(1);
  expect(told(client, "recovered")).toContainEqual({ type: "recovered", source: "stream" });
});

test("a page that nobody looks at is let go, and comes back when somebody does", async () => {
  const client = await follow();
  await all.clock.pass(10 * 60_000);
  await expect.poll(() => client.stream.isConnected).toBe(false);
  talk();
  await vi.advanceTimersByTimeAsync(60_000);
  const presence = {
    deviceId: "desk",
    platform: "web",
    focused: false,
    visible: false,
    activeChatId: "chat",
    lastInteractionAt: 0,
  } as const;
  client.stream.reportPresence(presence);
  expect(connections()).toBe(1);
  client.stream.reportPresence({ ...presence, visible: true });
  await expect.poll(() => client.documents.live("chat")).toEqual(service());
  await expect.poll(() => all.ada.pages.presences).toMatchObject([{ visible: true }]);
});

test("a socket that has died without a word is noticed by the next thing that the user does", async () => {
  const client = await follow();
  all.service.strike({ name: "silent", at: "session.event" });
  await client.outbox.change("chat", "", "PATCH", { title: "Quay" });
  talk();
  await vi.advanceTimersByTimeAsync(10_000 + 350);
  await expect.poll(() => client.documents.live("chat")).toEqual(service());
});

test("an event that doesn't fit makes the page read the chat anew", async () => {
  const client = await follow();
  all.service.strike({ name: "altered", at: "session.event", value: withOtherItem });
  talk();
  await expect.poll(() => told(client, "error").length).toBe(1);
  await vi.advanceTimersByTimeAsync(350);
  await expect.poll(() => client.documents.live("chat")).toEqual(service());
  expect(all.service.takeFaults()).toHaveLength(1);
});

test("the list is read on from where it was, in all windows", async () => {
  const [one, other] = [await desk.open(), await desk.open()];
  for (const client of [one, other]) await expect.poll(() => titlesIn(client)).toHaveLength(1);
  await expect.poll(() => all.ada.pages.count).toBe(2);
  const before = [one, other].map((client) => told(client, "index").length);
  await all.clock.pass(1000);
  all.ada.chats.add({ title: "Quay" });
  for (const [index, client] of [one, other].entries()) {
    await expect.poll(() => told(client, "index").length).toBeGreaterThan(before[index]!);
    expect(await titlesIn(client)).toContain("Quay");
    // The window that has read on tells what is new, the other one that anything may be.
    const news = told(client, "index").slice(before[index]);
    const tellsQuay = (change: (typeof news)[0]) =>
      change.type === "index" && (change.changed?.some(({ title }) => title === "Quay") ?? true);
    expect(news.some(tellsQuay)).toBe(true);
  }

  // A place in the list that the service no longer knows costs one more look at all of it.
  all.ada.chats.list.outdateCursors();
  await one.index.refreshIndex();
  all.service.strike({ name: "away", at: "GET /v1/sessions" });
  await expect(one.index.refreshIndex()).rejects.toThrow("HTTP 503");
  all.ada.chats.remove("chat");
  await vi.advanceTimersByTimeAsync(1000);
  await expect.poll(() => titlesIn(one)).toEqual(["Quay"]);
});

test("who asks for the list while it is read gets one more look", async () => {
  const client = await desk.open();
  await client.index.refreshIndex();
  const before = all.service.heard("GET /v1/sessions").length;
  const first = client.index.refreshIndex();
  expect([client.index.refreshIndex(), client.index.refreshIndex()]).toEqual([first, first]);
  await first;
  expect(all.service.heard("GET /v1/sessions").length - before).toBeLessThan(3);
});

test("whoever asks for the list gets it, although it changes all the time", async () => {
  const client = await desk.open();
  let isBusy = true;
  client.onChange(({ type }) => {
    if (type !== "index" || !isBusy) return;
    all.ada.chats.add();
    client.index.refreshIndex().catch(() => undefined);
  });
  all.ada.chats.add();
  await expect(client.index.refreshIndex()).resolves.toBeUndefined();
  isBusy = false;
});

test("a chat gets ready once when the user is about to write", async () => {
  const client = await follow();
  for (let count = 0; count < 3; count += 1) client.prewarm("chat");
  await vi.advanceTimersByTimeAsync(400);
  client.prewarm("chat");
  await vi.advanceTimersByTimeAsync(400);
  await expect.poll(() => all.service.heard("POST /v1/sessions/:chat/prewarm").length).toBe(1);
});

test("after the end of a session nothing is heard of it", async () => {
  const client = await follow();
  const release = all.service.hold("list");
  const late = client.index.refreshIndex().catch(() => {});
  const heard = desk.told.get(client)!.length;
  client.dispose();
  talk();
  release();
  await late;
  await expect(client.documents.get("chat")).rejects.toThrow("has ended");
  expect(desk.told.get(client)).toHaveLength(heard);
  await expect.poll(() => all.ada.pages.count).toBe(0);
});
