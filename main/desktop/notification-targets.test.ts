import { beforeEach, expect, test } from "vitest";
import { type FakeShell, fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { addDrawn } from "../../tests/doubles/drawn-window.ts";
import { OpenWindows } from "../open-windows.ts";
import { NotificationTargets } from "./notification-targets.ts";

let desktop: FakeShell;
let windows: OpenWindows;
let uid: string;
let shown: string[];
let targets: NotificationTargets;

beforeEach(() => {
  desktop = fakeShell();
  windows = new OpenWindows();
  uid = "ada";
  shown = [];
  targets = new NotificationTargets({
    windows,
    account: () => uid,
    createWindow: async (window) => addDrawn(windows, { window: desktop.openWindow(), ...window }),
    isInLocalChat: ({ chatId }) => chatId === "local",
    notices: {
      show: ({ id }) => void shown.push(id),
      dismissChat: (chatId) => void shown.push(`not ${chatId}`),
    },
  });
});

const question = (chatId: string, requestId: string) =>
  ({ chatId, kind: "question", requestId }) as const;
const notice = (chatId: string, requestId: string) => ({
  type: "attention.notice",
  notice: { id: `request:${requestId}`, target: question(chatId, requestId) },
});

test("a click opens what the notice is about, and its page learns it once", async () => {
  targets.receiveCloud("ada", notice("cloud", "r1"));
  await targets.openNotificationTarget(question("gone", "r2"), "ada");
  expect(windows.all).toEqual([]);

  await targets.openNotificationTarget(question("cloud", "r1"), "ada");
  const [open] = windows.all;
  if (!open) throw new Error("No window was opened.");
  expect(open.account).toBe("ada");
  expect([targets.take(open), targets.take(open)]).toEqual([question("cloud", "r1"), null]);

  // The window shows the chat now, and gets the next one too.
  await targets.openNotificationTarget(question("cloud", "r1"), "ada");
  expect(desktop.windows).toHaveLength(1);
  expect(desktop.windows[0]?.contents.received("notifications:target")).toEqual([[]]);
  uid = "eve";
  expect(targets.take(open)).toBeNull();
});

test("the cloud's notices show once each, until the cloud takes them back", () => {
  targets.receiveCloud("ada", notice("a", "1"));
  targets.receiveCloud("ada", notice("a", "1"));
  targets.receiveCloud("ada", { type: "attention.dismiss", chatId: "a" });
  targets.receiveCloud("ada", notice("a", "1"));
  expect(shown).toEqual(["request:1", "not a", "request:1"]);
});

test("only so many of the cloud's notices are remembered", () => {
  for (let at = 0; at <= 4000; at += 1) targets.receiveCloud("ada", notice("a", String(at)));
  const remembered = ["0", "1", "4000"].filter((id) =>
    targets.isNotificationTargetAvailable(question("a", id)),
  );
  expect(remembered).toEqual(["1", "4000"]);
});

test("another account's messages, and messages about anything else, are refused", () => {
  expect(() => targets.receiveCloud("eve", notice("a", "1"))).toThrow(
    "Workspace identity changed.",
  );
  const other = { type: "workspace.changed" };
  expect(() => targets.receiveCloud("ada", other)).toThrow("Invalid notification.");
  expect(shown).toEqual([]);
});
