import { beforeAll, expect, test, vi } from "vitest";
import { type SnapshotChanges, snapshotWith } from "../../../../tests/composer/snapshot.ts";
import { composerState, type SendAction } from "./composer-state.ts";

beforeAll(() => void vi.stubGlobal("document", { documentElement: { dataset: {} } }));

const running = { status: "running" };
const file = [{ id: "1" }] as never;
const unprepared = { agents: [{ id: "zundra", ready: false, canPrepare: true }] };

test.each<[string, SnapshotChanges, SendAction, canSend: boolean]>([
  ["nothing", {}, "send", false],
  ["blanks", { draft: " \n" }, "send", false],
  ["a message", { draft: "Why?" }, "send", true],
  ["a file alone", { attachments: file }, "send", true],
  ["a review without words", { workflowMode: "review" }, "send", true],
  ["a message without a key", { draft: "Why?", hasKey: false }, "send", false],
  ["a message while the key is read", { draft: "Why?", keyLoading: true }, "send", false],
  ["a message that is on its way", { draft: "Why?", busy: true }, "send", false],
  [
    "a message for an agent that isn't ready",
    { draft: "Why?", settings: unprepared },
    "send",
    false,
  ],

  ["nothing, at work", { chat: running }, "stop", true],
  ["nothing, while it asks", { chat: { status: "waiting" }, busy: true }, "stop", true],
  ["a message, at work", { chat: running, draft: "And?" }, "queue", true],
  ["a file, at work", { chat: running, attachments: file }, "queue", true],
  [
    "a side question, at work",
    { chat: running, draft: "Why?", workflowMode: "side" },
    "send",
    true,
  ],
  ["no side question, at work", { chat: running, workflowMode: "side" }, "stop", true],
  ["a timed task, at work", { chat: running, draft: "/schedule at 9" }, "schedule", true],
  ["a timed task with a file", { draft: "/schedule at 9", attachments: file }, "send", true],
])("with %s the button tells what it does", (_what, changes, action, canSend) => {
  const state = composerState(snapshotWith(changes), true);
  expect([state.action, state.canSend]).toEqual([action, canSend]);
  expect(state.takesEnter).toBe(action !== "stop" && !changes.keyLoading);
});

const canSteer = (chat: object) => composerState(snapshotWith({ chat })).canSteer;

test("only agents that listen while they work take further messages into a turn", () => {
  expect(canSteer({ ...running, turns: [{ agent: "codex" }] })).toBe(true);
  expect(canSteer({ ...running, turns: [{ agent: "claude" }] })).toBe(false);
  expect(canSteer({ ...running, turns: [{ agent: "zundra", transport: "sdk" }] })).toBe(false);
  expect(canSteer({ status: "waiting" })).toBe(false);
});

const placeholder = (changes: SnapshotChanges) => composerState(snapshotWith(changes)).placeholder;

test("the empty field says what would become of a message", () => {
  const waiting = { items: [{ status: "queued" }] } as never;
  expect(placeholder({})).toBe("shell.workPlaceholder");
  expect(placeholder({ module: "code" })).toBe("shell.codePlaceholder");
  expect(placeholder({ chat: running, queueState: waiting })).toBe("queue.compose");
  expect(placeholder({ chat: running, workflowMode: "side" })).toBe("workflow.sidePlaceholder");
});
