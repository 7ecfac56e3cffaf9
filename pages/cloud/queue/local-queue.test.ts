import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";

const all = serviceForTests();
let computer: CloudComputer;

beforeEach(() => {
  computer = new CloudComputer(all.service);
});
afterEach(() => {
  computer.close();
  vi.unstubAllGlobals();
});

const texts = (id: string) =>
  all.ada.chats.get(id).document.turns.map(({ items }) => items[0]?.text);

async function openBusyChat() {
  const { id } = all.ada.chats.add({ title: "Harbour" });
  all.ada.chats.send(id, { text: "One" });
  const store = await computer.open(id);
  await vi.waitFor(() => expect(store.getSnapshot().chat?.status).toBe("running"));
  return { id, queue: store.api!.messageQueue! };
}

test("where the service keeps no messages, they wait here, and go out one after the other", async () => {
  all.ada.features = { draftPatch: 1 };
  const { id, queue } = await openBusyChat();
  await queue.add!({ chatId: id, text: "Two" });
  const three = await queue.add!({ chatId: id, text: "Three" });
  await queue.reorder!(id, three.id, -1);
  all.ada.chats.end(id);
  await vi.waitFor(() => expect(texts(id)).toEqual(["One", "Three"]));
  all.ada.chats.interrupt(id);
  await vi.waitFor(async () =>
    expect(await queue.state!(id)).toMatchObject({
      pauseReason: "interrupted",
      items: [{ text: "Two" }],
    }),
  );
  await expect(queue.add!({ chatId: id, text: "x".repeat(200_001) })).rejects.toThrow(
    "Queued message limit reached.",
  );
});

test("they are there after a restart, wait for a word, and move to a service that can keep them", async () => {
  all.ada.features = {};
  const { id, queue } = await openBusyChat();
  await queue.add!({ chatId: id, text: "Two" });
  computer.close();
  const later = (await computer.open(id)).api!.messageQueue!;
  expect(await later.state!(id)).toMatchObject({
    pauseReason: "restarted",
    items: [{ text: "Two" }],
  });
  all.ada.features = { queuedTurns: 1 };
  computer.close();
  const newest = (await computer.open(id)).api!;
  await newest.settings!.read!({ refreshModels: true });
  expect(await newest.messageQueue!.state!(id)).toMatchObject({ items: [{ text: "Two" }] });
  expect(all.ada.queues.state(id)).toMatchObject({ items: [{ text: "Two" }] });

  computer.setOnline(false);
  expect(await newest.messageQueue!.state!(id)).toMatchObject({ items: [{ text: "Two" }] });
});

test("two windows of an account share what waits, and each message goes out once", async () => {
  all.ada.features = {};
  const { id, queue } = await openBusyChat();
  const other = (await computer.open(id)).api!.messageQueue!;
  const waiting = async (from: typeof queue) => (await from.state!(id)).items.map((it) => it.text);
  await Promise.all(
    ["Two", "Three"].map((text, at) => [queue, other][at]!.add!({ chatId: id, text })),
  );
  await vi.waitFor(async () => {
    const both = await Promise.all([queue, other].map(waiting));
    expect(both.map((all) => all.toSorted())).toEqual([
      ["Three", "Two"],
      ["Three", "Two"],
    ]);
  });
  const [first, second] = await waiting(queue);
  all.ada.chats.end(id);
  await vi.waitFor(() => expect(texts(id)).toEqual(["One", first]));
  await vi.waitFor(async () => expect(await waiting(other)).toEqual([second]));
  // Whoever is left sends the rest.
  computer.pages[0]!.store.destroy();
  all.ada.chats.end(id);
  await vi.waitFor(() => expect(texts(id)).toEqual(["One", first, second]));
  // The message has arrived a moment before its window hears so.
  await vi.waitFor(async () =>
    expect(await other.state!(id)).toMatchObject({ items: [], paused: false }),
  );
});
