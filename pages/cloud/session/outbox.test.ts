import type { SessionPatch, TurnSubmission } from "@zundra/protocol/session";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudDevice } from "../../../tests/doubles/cloud-device.ts";
import {
  message,
  PlainBridge,
  summary,
} from "../../../tests/doubles/workspace-service/plain-client.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import { sendBrowserFile } from "../attachments/send-browser-file.ts";
import { applyPatch } from "./apply-patch.ts";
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
  vi.unstubAllGlobals();
});

const said = (text: string, attachmentIds: string[] = []) =>
  message(text, attachmentIds) as TurnSubmission;
const config = summary("") as Parameters<WorkspaceSessionClient["outbox"]["create"]>[0];
const textsOf = (chatId: string) =>
  all.ada.chats.get(chatId).turns.map(({ items }) => items[0]?.text);
const changes = () =>
  all.service
    .heard()
    .map(({ place }) => place.replace("/v1/sessions/:chat", ""))
    .filter((place) => /^(?:PUT|PATCH|POST) *(?:\/turns|\/wake-queue)?$/.test(place));
const turns = "POST /v1/sessions/:chat/turns";

const withOtherLength = (text: string) =>
  text.replace('"content-length":"4"', '"content-length":"5"');

const told = (client: WorkspaceSessionClient, type: string) =>
  desk.told.get(client)!.filter((change) => change.type === type);

/** A window that knows the chat, and has lost the network. */
async function openOffline(): Promise<WorkspaceSessionClient> {
  const client = await desk.open();
  await client.documents.get("chat");
  desk.goOffline();
  return client;
}

test("a chat that was begun offline arrives, message after message", async () => {
  const client = await openOffline();
  const { chat } = await client.outbox.create(config);
  const messages = [said("One"), said("Two")];
  for (const one of messages) await client.outbox.send(chat.id, one);
  await client.outbox.patchOfflineAware(chat.id, { pinned: true });
  expect(await client.outbox.submissionStatus(chat.id, messages[0]!.clientMessageId)).toBe(
    "queued",
  );
  await expect(client.outbox.send(chat.id, messages[0]!)).rejects.toThrow("constraint");

  desk.goOnline();
  await expect.poll(changes).toEqual(["PUT ", "POST /turns"]);
  // The second one would be refused now, and isn't even tried.
  await vi.advanceTimersByTimeAsync(60_000);
  all.ada.chats.end(chat.id);
  await expect.poll(() => textsOf(chat.id)).toEqual(["One", "Two"]);
  await expect.poll(() => client.outbox.pending()).toEqual([]);
  expect(changes()).toEqual(["PUT ", "POST /turns", "POST /turns", "PATCH "]);
  expect(all.ada.chats.get(chat.id).summary.pinned).toBe(true);
  const { clientMessageId } = messages[1]!;
  expect(await client.outbox.submissionStatus(chat.id, clientMessageId)).toBe("accepted");
  expect(await client.outbox.submissionStatus(chat.id, "other")).toBe("absent");
});

test("what waited outlives the program, and goes out once from all its windows", async () => {
  const client = await openOffline();
  await client.outbox.send("chat", said("One"));
  desk.close();
  desk.isOnline = true;
  const windows = [await desk.open(), await desk.open()];
  await expect.poll(() => textsOf("chat")).toEqual(["One"]);
  for (const window of windows) await expect.poll(() => window.outbox.pending()).toEqual([]);
});

test("a chat stays here until its first message, and begins as it was chosen by then", async () => {
  const client = await desk.open();
  await client.index.refreshIndex();
  const { chat } = await client.outbox.create(config, true);
  await client.outbox.patchOfflineAware(chat.id, {
    scope: "folder",
    projectId: "quay",
    pinned: true,
  });
  expect(all.ada.chats.list.find(chat.id)).toBeUndefined();
  await client.outbox.send(chat.id, said("One"));
  expect(all.ada.chats.get(chat.id).summary).toMatchObject({ scope: "folder", projectId: "quay" });
  await expect.poll(() => client.outbox.pending()).toEqual([]);
  expect(all.ada.chats.get(chat.id).summary.pinned).toBe(true);
});

test.for(["503", "429 rate_limited", "401 unauthenticated", "409 session_busy", "lost"])(
  "a message is sent again after 5 seconds: %s",
  async (value) => {
    vi.spyOn(globalThis, "setTimeout");
    const client = await openOffline();
    await client.outbox.send("chat", said("One"));
    const name = value === "lost" ? "answerLost" : "refuses";
    all.service.strike({ name, at: turns, value });
    desk.goOnline();
    await expect
      .poll(() => vi.mocked(setTimeout).mock.calls)
      .toContainEqual([expect.anything(), 5000]);
    await vi.advanceTimersByTimeAsync(5000);
    await expect.poll(() => client.outbox.pending()).toEqual([]);
    expect(textsOf("chat")).toEqual(["One"]);
  },
);

test.for(["lineCut", "answerLost", "away", "nonsense"] as const)(
  "a message that nobody answers waits, although there is a network: %s",
  async (name) => {
    const client = await desk.open();
    await client.documents.get("chat");
    all.service.strike({ name, at: turns, times: 2 });
    await client.outbox.send("chat", said("One"));
    expect(await client.outbox.pending()).toHaveLength(1);
    await expect.poll(() => told(client, "error")).toHaveLength(1);
    await vi.advanceTimersByTimeAsync(5000);
    await expect.poll(() => client.outbox.pending()).toEqual([]);
    expect(textsOf("chat")).toEqual(["One"]);
  },
);

test("what is refused can be taken back, by one window, and lets the next one go", async () => {
  const client = await openOffline();
  const other = await desk.open();
  const [first, second] = [said("One"), said("Two")];
  const attachments = [{ id: "a", name: "a", path: "/a", kind: "file" as const, size: 1 }];
  await client.outbox.send("chat", first, attachments);
  await client.outbox.send("chat", second);
  await client.outbox.send("other", said("Three")).catch(() => {});
  expect(await client.outbox.withdraw("chat", first.clientMessageId)).toBeUndefined();

  all.service.strike({ name: "refuses", at: turns, value: "413 request_too_large" });
  desk.goOnline();
  await expect.poll(() => client.outbox.refused()).toMatchObject([{ failure: 413 }]);
  await expect
    .poll(() => desk.told.get(client))
    .toContainEqual({ type: "refused", chatId: "chat" });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(textsOf("chat")).toEqual([]);

  const taken = await Promise.all(
    [client, other].map((window) => window.outbox.withdraw("chat", first.clientMessageId)),
  );
  expect(taken.filter(Boolean)).toEqual([{ text: "One", attachments }]);
  await expect.poll(() => textsOf("chat")).toEqual(["Two"]);
});

test("the words for a chat that another device has deleted aren't lost", async () => {
  const client = await openOffline();
  const one = said("One");
  await client.outbox.send("chat", one);
  all.ada.chats.remove("chat");
  desk.goOnline();
  await expect.poll(() => client.outbox.refused()).toMatchObject([{ key: one.clientMessageId }]);
  const taking = client.outbox.withdraw("chat", one.clientMessageId, () =>
    Promise.reject(new Error("The disk is full.")),
  );
  await expect(taking).rejects.toThrow("full");
  expect(await client.outbox.withdraw("chat", one.clientMessageId)).toMatchObject({ text: "One" });
});

test("a message for a device that is away waits for it with the service", async () => {
  const client = await openOffline();
  const bridge = new PlainBridge(all.client);
  all.ada.chats.get("chat").update({ storageMode: "local", targetDeviceId: bridge.deviceId });
  await client.outbox.send("chat", said("One"));
  desk.goOnline();
  await expect.poll(() => client.outbox.pending()).toEqual([]);
  expect(all.ada.wakes.items("chat")).toMatchObject([{ text: "One", status: "queued" }]);
  expect(await client.outbox.refused()).toEqual([]);
});

test("a file that was attached offline is there before its message", async () => {
  vi.stubGlobal("fetch", blobsToo(fetch));
  const client = await openOffline();
  const blob = new Blob(["Quay"], { type: "text/plain" });
  const file = { chatId: "chat", name: "a.txt", mimeType: blob.type, blob };
  const attachment = await sendBrowserFile(client, file);
  expect(attachment).toMatchObject({ path: `zundra-attachment:${attachment.id}`, size: 4 });
  await client.outbox.send("chat", said("Look", [attachment.id]));
  desk.goOnline();
  await expect.poll(() => client.outbox.pending()).toEqual([]);
  const [asked] = all.ada.chats.get("chat").turns[0]!.items;
  expect(asked).toMatchObject({ text: "Look", attachments: [{ name: "a.txt", size: 4 }] });
  expect(await (await client.cache).stagedAttachments("chat")).toEqual([]);

  // The same way, at once.
  expect(await sendBrowserFile(client, { ...file, name: "b.txt" })).toMatchObject({ size: 4 });
  all.service.strike({
    name: "altered",
    at: "POST /v1/sessions/:chat/attachments",
    value: withOtherLength,
  });
  await expect(sendBrowserFile(client, file)).rejects.toThrow("Invalid signed attachment plan");
  all.service.strike({ name: "otherIdentity", at: "POST /v1/sessions/:chat/attachments" });
  await expect(sendBrowserFile(client, file)).rejects.toThrow("Unrecognized workspace attachment");
  await expect(sendBrowserFile(client, { ...file, blob: new Blob([]) })).rejects.toThrow("512 MiB");
});

/** No resolver knows the blob store, so the test brings the bytes there. */
const blobsToo = (plainFetch: typeof fetch) => async (address: string, options: RequestInit) => {
  if (!address.startsWith("https:")) return plainFetch(address, options);
  const bytes = Buffer.from(await (options.body as Blob).arrayBuffer());
  const headers = {
    ...(options.headers as Record<string, string>),
    "content-length": String(bytes.length),
  };
  const { status } = await all.client.blob("PUT", address, headers, bytes);
  return new Response(null, { status });
};

test("what was changed offline shows at once, and newer changes stay the newer ones", async () => {
  const client = await openOffline();
  await client.outbox.patchOfflineAware("chat", { title: "Quay" });
  expect(client.documents.live("chat")?.chat.title).toBe("Quay");
  const release = all.service.hold("update");
  desk.goOnline();
  await client.outbox.patchOfflineAware("chat", { title: "Harbour" });
  release();
  await expect.poll(() => client.outbox.pending()).toEqual([]);
  expect(all.ada.chats.get("chat").summary.title).toBe("Harbour");
});

test.for<[SessionPatch, before: object, after: object]>([
  [{ turnFeedback: { turnId: "t", feedback: "up" } }, {}, { feedback: "up" }],
  [{ turnFeedback: { turnId: "t", feedback: null } }, { feedback: "up" }, {}],
  [{ turnBookmark: { turnId: "t", bookmarked: false } }, { bookmarked: true }, {}],
  [{ turnPin: { turnId: "other", pinned: true } }, {}, {}],
  [
    { turnReaction: { turnId: "t", emoji: "👍" } },
    {
      reactions: [
        { emoji: "👍", by: "assistant", at: "0" },
        { emoji: "🎉", by: "user", at: "0" },
      ],
    },
    {
      reactions: [
        { emoji: "👍", by: "assistant", at: "0" },
        { emoji: "👍", by: "user", at: "1" },
      ],
    },
  ],
  [
    { turnReaction: { turnId: "t", emoji: "👍" } },
    { reactions: [{ emoji: "👍", by: "user", at: "0" }] },
    {},
  ],
])("a mark that waits shows already: %j", ([patch, before, after]) => {
  const document = { seq: 1, chat: summary("chat"), requests: [] };
  const withTurn = (marks: object) => ({ ...document, turns: [{ id: "t", ...marks }] }) as never;
  expect(applyPatch(withTurn(before), patch, "1")).toEqual(withTurn(after));
});
