import { createHash, randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { message, PlainBridge, PlainClient, summary } from "./plain-client.ts";
import { serviceForTests } from "./service-for-tests.ts";

const all = serviceForTests();

const say = (client: PlainClient, chatId: string, said: ReturnType<typeof message>) =>
  client.ask(`POST /v1/sessions/${chatId}/turns`, said, {
    "Idempotency-Key": said.clientMessageId,
  });

const presence = (platform: string) => ({
  deviceId: crypto.randomUUID(),
  platform,
  focused: true,
  visible: true,
  activeChatId: null,
  lastInteractionAt: 0,
});

test("two devices hold one conversation, and both see the same", async () => {
  const [desk, phone] = [all.client, new PlainClient(all.service, "ada")];
  const id = crypto.randomUUID();
  const { status } = await desk.ask(`PUT /v1/sessions/${id}`, summary(id), {
    "Idempotency-Key": id,
  });
  expect(status).toBe(200);
  const streams = await Promise.all([desk.open("stream"), phone.open("stream")]);
  for (const stream of streams) {
    await stream.next("session.authenticated");
    const platform = stream === streams[0] ? "macos" : "ios";
    stream.send({ type: "device.presence", presence: presence(platform) });
    stream.send({ type: "session.subscribe", chatId: id, afterSeq: 0 });
  }
  const question = message("Where is the harbour?");
  const first = await say(desk, id, question);
  expect((await say(desk, id, question)).data.turns).toHaveLength(1);
  expect(first.data.chat.status).toBe("running");
  expect(all.service.heard("POST /v1/sessions/:chat/turns")).toHaveLength(2);
  const { devices } = (await phone.ask("GET /v1/workspace/bootstrap")).data;
  expect(devices).toMatchObject([
    { clientKind: "desktop", online: true },
    { clientKind: "mobile", online: true },
  ]);

  const { chats } = all.ada;
  const request = chats.ask(id, "item/tool/requestUserInput");
  const answer = `POST /v1/requests/${request.id}/answer`;
  expect((await phone.ask(answer, { answer: { answers: { place: "Here" } } })).status).toBe(204);
  expect((await desk.ask(answer, { answer: {} })).data.error.code).toBe("request_closed");
  chats.say(id, "Down ", "the hill.");
  chats.end(id);

  const { data } = await phone.ask(`GET /v1/sessions/${id}`);
  expect(data.chat).toMatchObject({ title: "Where is the harbour?", status: "idle", unread: true });
  expect(data.turns[0].items.at(-1).text).toBe("Down the hill.");
  for (const stream of streams) {
    await expect.poll(() => stream.messages.findLast(({ seq }) => seq)?.seq).toBe(data.seq);
    const events = stream.messages.filter(({ type }) => type === "session.event");
    expect(events.map(({ seq }) => seq)).toEqual(events.map((_, index) => index + 1));
    expect(stream.messages.some(({ type }) => type === "attention.notice")).toBe(true);
  }
});

test("a file goes up by a signed address, into a message, and comes down again", async () => {
  const [desk, phone] = [all.client, new PlainClient(all.service, "ada")];
  const chatId = "chat";
  const bytes = randomBytes(100_000);
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  const place = `POST /v1/sessions/${chatId}/attachments`;
  const file = {
    id: crypto.randomUUID(),
    name: "a.png",
    mimeType: "image/png",
    size: 100_000,
    sha256,
  };
  const { data: plan } = await desk.ask(place, { action: "plan", file });
  const commit = { action: "commit", id: file.id };
  expect((await desk.ask(place, commit)).data.error.code).toBe("attachment_incomplete");
  const { url, headers } = plan.upload;
  expect((await desk.blob("PUT", url, headers, bytes)).status).toBe(200);
  expect((await desk.blob("PUT", url, headers, bytes)).status).toBe(412);
  expect((await desk.ask(place, commit)).data).toMatchObject({ kind: "image", size: 100_000 });
  await say(desk, chatId, message("Look", [file.id]));
  const { data: found } = await phone.ask(`GET /v1/sessions/${chatId}/attachments/${file.id}`);
  expect((await phone.blob("GET", found.url)).bytes.equals(bytes)).toBe(true);
  // It is as much another chat's file, and one of whoever goes on from here.
  all.ada.chats.add({ id: "other", workspaceId: all.ada.chats.get(chatId).summary.workspaceId });
  await desk.ask("POST /v1/sessions/other/attachments", { action: "plan", file });
  all.ada.chats.end(chatId);
  const fork = await desk.ask(`POST /v1/sessions/${chatId}/actions`, { action: "fork" });
  for (const id of [chatId, fork.data.chat.id]) {
    expect((await phone.ask(`GET /v1/sessions/${id}/attachments/${file.id}`)).status).toBe(200);
  }
  await all.clock.pass(16 * 60_000);
  expect((await phone.blob("GET", found.url)).status).toBe(403);
});

test("a device registers its bridge, answers requests, and is asked for what the user allows", async () => {
  const bridge = new PlainBridge(all.client);
  await bridge.connect("ada");
  const { data } = await all.client.ask("GET /v1/workspace/bootstrap");
  expect(data.devices).toMatchObject([{ deviceId: bridge.deviceId, online: true, mountCount: 1 }]);
  const connected = all.ada.bridges.get(bridge.deviceId);
  const read = connected.request("bridge.fs.read-range", { path: "a.txt", offset: 0, length: 5 });
  const range = { offset: 0, size: 5, version: "1", data: "aGVsbG8=" };
  await bridge.answer(() => ({ ok: true, result: range }));
  expect(await read).toEqual(range);
  const write = connected.request("bridge.fs.write", {
    path: "a.txt",
    data: "",
    expectedHash: null,
  });
  await Promise.all([
    expect(write).rejects.toThrow("denied"),
    bridge.answer(() => ({ ok: false, error: "denied" })),
  ]);
});
