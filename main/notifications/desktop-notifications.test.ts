import { t } from "@zundra/localization/strings";
import type { AttentionNotice } from "@zundra/protocol/session";
import { beforeEach, expect, test } from "vitest";
import { ManualClock } from "../../tests/doubles/manual-clock.ts";
import { type FakeShell, fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { DesktopNotifications } from "./desktop-notifications.ts";

let desktop: FakeShell;
let clock: ManualClock;
let uid: string | undefined;
let opened: unknown[];
let statuses: string[];
let notifications: DesktopNotifications;

beforeEach(() => {
  desktop = fakeShell();
  clock = new ManualClock();
  uid = "ada";
  opened = [];
  statuses = [];
  notifications = makeNotifications();
});

const makeNotifications = (preview = false) =>
  new DesktopNotifications({
    native: desktop.shell.notifications,
    preview,
    account: () => uid,
    sound: () => false,
    open: (target, owner) => opened.push([target.chatId, owner]),
    translate: t,
    changed: (status) => statuses.push(status),
    clock,
  });

const completed = (chatId: string, more: Partial<AttentionNotice> = {}): AttentionNotice => {
  const target = { chatId, kind: "completed", turnId: "t" } as const;
  return { id: `turn:${chatId}:t:completed`, target, ...more };
};
const approval = (requestId: string): AttentionNotice => {
  const target = { chatId: "c", kind: "approval", requestId } as const;
  return { id: `request:${requestId}`, target };
};
/** The chats and requests whose notices are still on screen. */
const onScreen = () =>
  desktop.notifications.filter(({ closed }) => !closed).map(({ options }) => options.id);

const reason = { key: "feedback.quota.title" };
const failed = { kind: "failed", chatId: "c", turnId: "t" } as const;

test.each<[Partial<AttentionNotice>, object]>([
  [
    { agent: "claude", chatTitle: "Trip" },
    {
      title: "Trip",
      subtitle: "Claude Code · Reply ready",
      body: "Finished working on your request.",
    },
  ],
  [{ agent: "claude" }, { title: "Reply ready", subtitle: "Claude Code" }],
  [{ agent: "zundra" }, { title: "Reply ready", subtitle: undefined }],
  [
    {
      chatTitle: "Trip",
      subtitle: { key: "notifications.completed.filesOne", params: { file: "a" } },
    },
    { title: "Trip", subtitle: "Updated a" },
  ],
  [{ chatTitle: "Trip", body: { text: "" } }, { body: "" }],
  [
    { target: failed, chatTitle: "Trip", body: reason },
    { subtitle: "Reply failed", body: "High demand right now — open to retry." },
  ],
  [{ target: failed, body: reason }, { body: "High demand right now" }],
  [{ target: failed, chatTitle: "Trip", body: { text: "Boom" } }, { body: "Boom" }],
])("a notice %j says what it is about", (notice, texts) => {
  notifications.show(completed("c", notice));
  expect(desktop.notifications[0]?.options).toMatchObject({ groupId: "c", silent: true, ...texts });
});

test("a new notice takes the place of the old one with its id, whose late end changes nothing", () => {
  notifications.show(approval("1"));
  notifications.show(approval("1"));
  desktop.notifications[0]?.raise("close");
  expect(onScreen()).toEqual(["request:1"]);
  notifications.dismiss("request:1");
  expect(onScreen()).toEqual([]);
});

test("notices go when their chat, their kind or all of them are done with", () => {
  for (const notice of [completed("a"), completed("b"), approval("1")]) notifications.show(notice);
  void notifications.test();
  notifications.dismissChat("a");
  expect(onScreen()).toEqual(["turn:b:t:completed", "request:1", "test"]);
  notifications.dismissKinds(["completed", "test"]);
  expect(onScreen()).toEqual(["request:1", "test"]);
  notifications.clear();
  expect(onScreen()).toEqual([]);
});

test("a click opens the chat, but never for another account", () => {
  notifications.show(completed("a"));
  desktop.notifications[0]?.raise("click");
  notifications.show(completed("b"));
  uid = "eve";
  desktop.notifications[1]?.raise("click");
  expect([opened, onScreen()]).toEqual([[["a", "ada"]], []]);
});

test("what one account was told is gone when another one is told something", () => {
  notifications.show(completed("a", { chatTitle: "Ada's" }));
  uid = "eve";
  notifications.show(completed("b"));
  expect(onScreen()).toEqual(["turn:b:t:completed"]);
  uid = undefined;
  notifications.show(completed("c"));
  expect(desktop.notifications).toHaveLength(2);
});

test("a test tells what became of it", async () => {
  const unheard = notifications.test();
  await clock.pass(5000);
  expect(await unheard).toBe("unconfirmed");

  for (const [event, result] of [
    ["failed", "failed"],
    ["failed", "failed"],
    ["show", "accepted"],
  ] as const) {
    const outcome = notifications.test();
    desktop.notifications.at(-1)?.raise(event);
    expect(await outcome).toBe(result);
  }
  expect(statuses).toEqual(["failed", "ready"]);
  expect(clock.pending).toBe(0);

  desktop.shell.notifications.create = () => {
    throw new Error("The system refuses.");
  };
  expect(await notifications.test()).toBe("failed");
  uid = undefined;
  expect(await notifications.test()).toBe("unconfirmed");
});

test("where the system shows none, nothing is delivered", async () => {
  const preview = makeNotifications(true);
  expect([preview.status, await preview.test()]).toEqual(["preview", "unconfirmed"]);
  desktop.shell.notifications.isSupported = () => false;
  expect([notifications.status, await notifications.test()]).toEqual([
    "unsupported",
    "unconfirmed",
  ]);
  expect(desktop.notifications).toEqual([]);
});
