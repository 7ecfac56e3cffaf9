import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DamagedFileError } from "@zundra/system/damaged-file";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { QueuedMessage } from "@zundra/protocol/records/queue";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ChatQueue } from "./chat-queue.ts";

const chatId = "chat";
let root: string;
let file: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "queue-"));
  file = join(root, "queued-messages.json");
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/** A queue whose turns start when the test says so. */
function openQueue(isBusy = () => false) {
  const starts: { item: QueuedMessage; start: (turnId: string) => void; fail: () => void }[] = [];
  const problems: string[] = [];
  const kept: DamagedFileError[] = [];
  const queue = new ChatQueue({
    root,
    isBusy,
    send: (item) =>
      new Promise((resolve, reject) => {
        const fail = () => reject(new Error("The turn did not start."));
        starts.push({ item, start: (turnId) => resolve({ turnId }), fail });
      }),
    onProblem: (problem) => kept.push(problem as DamagedFileError),
  });
  queue.on("problem", ({ message }) => problems.push(message));
  const add = (text: string) => queue.enqueueForDelivery({ chatId, text });
  const look = () => {
    const { pauseReason, items } = queue.state(chatId);
    return [pauseReason, ...items.map(({ text, status }) => `${text} ${status}`)];
  };
  return { queue, starts, problems, kept, add, look };
}
const settled = () => new Promise(setImmediate);

test("a message goes out when the chat is free, and the next one when its turn has ended well", async () => {
  let isBusy = true;
  const { queue, starts, add, look } = openQueue(() => isBusy);
  add("one");
  add("two");
  isBusy = false;
  queue.onChatIdle(chatId);
  starts[0]?.start("turn-1");
  await settled();
  expect(look()).toEqual([null, "one sending", "two queued"]);
  queue.onTurnCompleted({ chatId, turnId: "another", status: "failed" });
  queue.onTurnCompleted({ chatId, turnId: "turn-1", status: "completed" });
  queue.onTurnCompleted({ chatId, turnId: "turn-1", status: "completed" });
  expect(starts.map(({ item }) => item.text)).toEqual(["one", "two"]);
  queue.onTurnCompleted({
    chatId,
    turnId: "turn-2",
    status: "interrupted",
    queueId: starts[1]?.item.id,
  });
  expect(look()).toEqual(["interrupted", "two paused"]);
});

test("whoever resumes while a stopped turn still ends isn't paused again by its end", () => {
  let isBusy = true;
  const { queue, starts, add, look } = openQueue(() => isBusy);
  add("one");
  queue.pause(chatId, "interrupted");
  queue.resume(chatId);
  isBusy = false;
  queue.onTurnCompleted({ chatId, turnId: "turn-1", status: "interrupted" });
  expect(starts).toHaveLength(1);
  expect(look()).toEqual([null, "one sending"]);
});

test.each([
  ["with its message", true],
  ["before it is known which message it delivers", false],
])("a turn can end before its start is reported, %s", async (_name, isNamed) => {
  const { queue, starts, add, look } = openQueue();
  const { id } = add("one");
  queue.onTurnCompleted({
    chatId,
    turnId: "turn-1",
    status: "completed",
    queueId: isNamed ? id : undefined,
  });
  starts[0]?.start("turn-1");
  await settled();
  expect(look()).toEqual([null]);
});

test("a message whose turn does not start waits for the user, who reads why", async () => {
  const { queue, starts, problems, add, look } = openQueue();
  add("one");
  starts[0]?.fail();
  await settled();
  expect(problems).toEqual(["The turn did not start."]);
  add("two");
  expect(look()).toEqual(["failed", "one paused", "two paused"]);
  queue.resume(chatId);
  expect(starts).toHaveLength(2);
});

test("after a restart everything waits, and the file is untouched until something changes", async () => {
  const { queue, starts, add } = openQueue();
  add("one");
  // Killed now, nobody knows whether the agent has it.
  expect(openQueue().queue.state(chatId).items[0]?.sentAt).toBeTypeOf("string");
  starts[0]?.start("turn-1");
  await settled();
  add("two");
  queue.stop();
  expect(() => add("three")).toThrow("paused while Zundra closes");
  expect(queue.state(chatId).items[0]).toMatchObject({ status: "sending", turnId: "turn-1" });

  const bytes = readFileSync(file);
  const reopened = openQueue();
  expect(reopened.look()).toEqual(["restarted", "one paused", "two paused"]);
  // The first stands in the chat already.
  const times = reopened.queue.state(chatId).items.map(({ sentAt }) => typeof sentAt);
  expect(times).toEqual(["string", "undefined"]);
  expect(readFileSync(file)).toEqual(bytes);

  reopened.queue.resume(chatId);
  const queueId = reopened.starts[0]?.item.id;
  reopened.queue.onTurnCompleted({ chatId, turnId: "turn-2", status: "completed", queueId });
  expect(reopened.look()).toEqual([null, "two queued"]);
});

test("a message that has gone out never goes out again because the queue could not be saved", async () => {
  const { queue, starts, problems, add, look } = openQueue();
  add("one");
  rmSync(file);
  symlinkSync(join(root, "missing"), file);
  starts[0]?.start("turn-1");
  await settled();
  expect([look(), problems.length]).toEqual([["failed", "one sending"], 1]);
  rmSync(file);
  queue.onTurnCompleted({ chatId, turnId: "turn-1", status: "completed" });
  queue.resume(chatId);
  expect([look(), starts.length]).toEqual([[null], 1]);
});

test("a message whose coming or going can't be saved stays where it was", () => {
  const { queue, add, look } = openQueue(() => true);
  const { id } = add("one");
  rmSync(file);
  symlinkSync(join(root, "missing"), file);
  expect(() => queue.remove(id)).toThrow("could not be saved");
  expect(() => add("two")).toThrow("could not be saved");
  expect(look()).toEqual(["failed", "one paused"]);
  rmSync(file);
  queue.resume(chatId);
  expect(openQueue().look()).toEqual(["restarted", "one paused"]);
  // Who deletes chats may want to have room on the disk again.
  rmSync(file);
  symlinkSync(join(root, "missing"), file);
  queue.forget(chatId);
  expect(look()).toEqual([null]);
});

test("a link in the file's place stays, and its file is written", () => {
  mkdirSync(join(root, "elsewhere"));
  const target = join(root, "elsewhere", "queue.json");
  writeFileSync(target, '{"version":1,"items":[],"paused":{}}');
  symlinkSync(target, file);
  openQueue().add("one");
  expect(readFileSync(target, "utf8")).toContain('"one"');
});

test("limits and bad input are refused with a sentence", () => {
  const { queue, add } = openQueue(() => true);
  const attachment: ChatAttachment = { id: "a", name: "a", path: "/a", kind: "file", size: 0 };
  queue.enqueue({ chatId, text: " ", attachments: [attachment] });
  add("x".repeat(200_000));
  expect(() => add("x".repeat(200_001))).toThrow("Add a message or attachment");
  expect(() => add(" ")).toThrow("Add a message or attachment");
  expect(() =>
    queue.enqueue({ chatId, text: "", attachments: [{ ...attachment, size: -1 }] }),
  ).toThrow("reattach them before sending");
  for (let count = 2; count < 30; count += 1) add("more");
  expect(() => add("31st")).toThrow("The queue is full.");
  expect(() => queue.state("../chat")).toThrow("Choose a conversation");
  expect(() => queue.edit("gone", { text: "x" })).toThrow("no longer available");
});

const item = { id: "a", chatId, text: "", attachments: [], createdAt: "", updatedAt: "" };
test.each([
  "{",
  '{"version":2,"items":[],"paused":{}}',
  JSON.stringify({ version: 1, items: [item], paused: {} }),
  '{"version":1,"items":[],"paused":{"chat":"tired"}}',
])("a file that can't be read is kept aside, and the queue begins empty: %s", (text) => {
  writeFileSync(file, text);
  const { queue, kept } = openQueue();
  expect(queue.list()).toEqual([]);
  expect(kept.map(({ keptAs }) => readFileSync(keptAs, "utf8"))).toEqual([text]);
});
