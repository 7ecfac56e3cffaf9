import { expect, test } from "vitest";
import type { PlainSocket } from "./plain-client.ts";
import { serviceForTests } from "./service-for-tests.ts";
import type { Misfortune } from "./transport/luck.ts";

const pause = 60_000;
const all = serviceForTests();

const at = "PATCH /v1/sessions/:chat";
const rename = () =>
  all.client.ask("PATCH /v1/sessions/chat", { title: "Harbour" }).then(
    ({ status, data }) => `${status} ${data.error?.code ?? data.chat.title}`,
    () => "no answer",
  );

test.for<[Misfortune["name"], answer: string, title: string]>([
  ["away", "503 away", "New chat"],
  ["refuses", "429 rate_limited", "New chat"],
  ["lineCut", "no answer", "New chat"],
  ["answerLost", "no answer", "Harbour"],
  ["nonsense", "no answer", "Harbour"],
])("a request has bad luck once: %s", async ([name, answer, title]) => {
  all.service.strike({ name, at, value: "429 rate_limited" });
  expect(await rename()).toBe(answer);
  expect(all.ada.chats.get("chat").summary.title).toBe(title);
  expect(await rename()).toBe("200 Harbour");
});

test("tests of pages name what a page does, and what becomes of it", async () => {
  all.service.next("update", "lost", "refused");
  expect([await rename(), await rename()]).toEqual(["no answer", "503 away"]);
  const release = all.service.hold("update");
  let answer = "";
  const renamed = rename().then((told) => (answer = told));
  await all.client.ask("GET /v1/sessions");
  expect(answer).toBe("");
  release();
  expect(await renamed).toBe("200 Harbour");
});

test("an answer comes late, by the service's clock", async () => {
  all.service.strike({ name: "slow", at, value: pause });
  let answer = "";
  const renamed = rename().then((told) => (answer = told));
  await expect.poll(() => all.clock.pending).toBeGreaterThan(1);
  expect(answer).toBe("");
  await all.clock.pass(pause);
  expect(await renamed).toBe("200 Harbour");
});

async function follow(): Promise<PlainSocket> {
  const socket = await all.client.open("stream");
  await socket.next("session.authenticated");
  socket.send({ type: "session.subscribe", chatId: "chat", afterSeq: 0 });
  // An answer to a later frame says that this one has been heard.
  socket.send({ type: "session.subscribe", chatId: "none", afterSeq: 0 });
  await socket.next("session.error");
  return socket;
}

test.for<[Misfortune["name"], heard: number[]]>([
  ["twice", [1, 1, 2, 3]],
  ["missing", [2, 3]],
  ["swapped", [2, 1, 3]],
  ["silent", []],
])("a socket has bad luck: %s", async ([name, heard]) => {
  const socket = await follow();
  const { chats, pages } = all.ada;
  // From now on other messages come in between.
  await all.clock.pass(1000);
  all.service.strike({ name, at: "session.event" });
  for (const title of ["One", "Two", "Three"]) chats.get("chat").update({ title });
  pages.tell({ type: "attention.dismiss", chatId: "end" });
  const isSilent = name === "silent";
  await (isSilent ? all.client.ask("GET /v1/sessions") : socket.next("attention.dismiss"));
  const events = socket.messages.filter(({ type }) => type === "session.event");
  expect(events.map(({ seq }) => seq)).toEqual(heard);
});

test("a socket that has fallen silent doesn't even say goodbye", async () => {
  const socket = await follow();
  all.service.strike({ name: "silent", at: "session.event" });
  all.ada.chats.get("chat").update({ title: "One" });
  let isClosed = false;
  void socket.closed.then(() => (isClosed = true));
  // The service gives up whom nobody looks at, and this page doesn't hear of it.
  await all.clock.pass(11 * 60_000);
  socket.close();
  await all.client.ask("GET /v1/sessions");
  expect([isClosed, all.ada.pages.count]).toEqual([false, 0]);
  // Other bad luck isn't used up on it.
  const next = await follow();
  all.service.strike({ name: "closes", at: "session.event" });
  all.ada.chats.get("chat").update({ title: "Two" });
  expect(await next.closed).toBe(1011);
});

test("bad luck that could never strike is refused", () => {
  const { strike } = all.service;
  expect(() => strike({ name: "away", at: "GET /v1/session" })).toThrow("can't strike");
  expect(() => strike({ name: "twice", at })).toThrow("can't strike");
});

test("a socket closes with a code", async () => {
  const socket = await follow();
  all.service.strike({ name: "closes", at: "session.event", value: 4001 });
  all.ada.chats.get("chat").update({ title: "One" });
  expect(await socket.closed).toBe(4001);
});

test("lies about identity, revision and signature", async () => {
  const { ada } = all;
  all.service.strike({ name: "otherIdentity", at: "GET /v1/workspace/bootstrap" });
  const { data: settings } = await all.client.ask("GET /v1/workspace/bootstrap");
  expect(settings.settings.entitlements.firebaseUid).toBe("somebody-else");
  all.service.strike({
    name: "altered",
    at: "GET /v1/sessions/:chat",
    value: (text) => text.replace("New chat", "Quay"),
  });
  expect((await all.client.ask("GET /v1/sessions/chat")).data.chat.title).toBe("Quay");
  ada.chats.get("chat").update({ title: "Harbour" });
  all.service.strike({ name: "oldRevision", at: "GET /v1/sessions/:chat" });
  // Nothing in it could be older: the lie waits for an answer that has a revision.
  await all.client.ask("GET /v1/sessions/none");
  expect((await all.client.ask("GET /v1/sessions/chat")).data.seq).toBe(0);
  ada.chats.get("chat").files.set("a.bin", Buffer.alloc(100_000, 1));
  const place = "/v1/sessions/chat/artifacts/download";
  const download = async () => {
    const { data } = await all.client.ask(`POST ${place}`, { path: "a.bin", direct: true });
    return all.client.blob("GET", data.url);
  };
  all.service.strike({ name: "badSignature", at: "POST /v1/sessions/:chat/artifacts/download" });
  expect((await download()).status).toBe(403);
  all.service.strike({ name: "nonsense", at: "GET blob" });
  expect((await download()).bytes[0]).toBe(0);
  expect((await download()).bytes[0]).toBe(1);
});

test("a clock is off by a day, but a chat's time never goes back", async () => {
  const day = 24 * 3_600_000;
  const chat = all.ada.chats.get("chat");
  const before = chat.summary.updatedAt;
  all.service.time.offsetMs = -day;
  chat.update({ title: "Harbour" });
  expect(chat.summary.updatedAt).toBe(before);
  const { headers } = await fetch(`${all.service.url}/health`);
  expect(Date.parse(headers.get("date")!)).toBeLessThan(all.clock.now() - day + 1000);
  all.service.recover();
  expect(all.service.time.offsetMs).toBe(0);
});

test("the service is away and comes back, and has forgotten nothing", async () => {
  const socket = await follow();
  await all.service.leave();
  expect(await socket.closed).toBe(1006);
  expect(await rename()).toBe("no answer");
  all.ada.chats.send("chat", { text: "Go" });
  await all.service.back();
  expect((await all.client.ask("GET /v1/sessions/chat")).data.turns).toHaveLength(1);
});

test("an upload's answer is lost, and the file is there", async () => {
  const hash = "2cf24dba5fb0a30e26e83b2ac5b9e29e1b161e5c1fa7425e73043362938b9824";
  const { url, headers } = all.ada.files.uploadObjects([{ sha256: hash, size: 5 }])[0]!;
  const put = () => all.client.blob("PUT", url, headers, Buffer.from("hello"));
  all.service.strike({ name: "answerLost", at: "PUT blob" });
  await expect(put()).rejects.toThrow("socket hang up");
  expect((await put()).status).toBe(412);
});

test("there is no room for files", async () => {
  const file = {
    id: crypto.randomUUID(),
    name: "a",
    mimeType: "text/plain",
    size: 1,
    sha256: "a".repeat(64),
  };
  const plan = () => all.client.ask("POST /v1/sessions/chat/attachments", { action: "plan", file });
  all.service.strike({ name: "full" });
  expect((await plan()).data.error.code).toBe("storage_quota_exceeded");
  expect((await plan()).data.upload.url).toContain("X-Amz-Signature");
});
