import { expect, test, vi } from "vitest";
import { windowTitleFor } from "../facts/window-title.ts";
import { accountProfile, shortUid, shownName } from "../kit/account/account-profile.ts";
import { isShortcutKey } from "../kit/shortcut-keys.ts";
import { formatRelativeTime } from "../kit/time/relative-time.ts";
import type { Identity } from "../store/snapshot.ts";
import { barLayout } from "./scroll-bars/bar-layout.ts";

test("times are told by the largest unit that fits", () => {
  vi.stubGlobal("document", { documentElement: { lang: "en" } });
  const now = Date.parse("2026-06-01T00:00Z");
  const told = (seconds: number) =>
    formatRelativeTime(new Date(now - seconds * 1000).toISOString(), now);
  const day = 86_400;
  const times = [-5, 59, 60, 29 * day, 30 * day, 364 * day, 365 * day].map(told);
  expect(times).toEqual(["now", "now", "1m", "4w", "1mo", "12mo", "1y"]);
  expect(formatRelativeTime("soon")).toBe("");
});

test.each([
  ["Report", "Report — Zundra"],
  [" Two\nlines ", "Two lines — Zundra"],
  ["Untitled chat", "New chat — Zundra"],
  ["  ", "New chat — Zundra"],
])("a window that shows %j is called %j", (title, name) => {
  expect(windowTitleFor(title)).toBe(name);
});

test.each([
  ["K", "KeyK", 75, "k"],
  ["л", "KeyK", 75, "k"],
  ["х", "BracketLeft", 219, "["],
  ["[", "Digit5", 53, "["],
  // French keyboards have this letter elsewhere, and write digits with Shift.
  ["a", "KeyQ", 65, "a"],
  ["&", "Digit1", 49, "1"],
])("the key that writes %j at %s is the shortcut's %s", (key, code, keyCode, wanted) => {
  const meant = "kqa[1".split("").filter((each) => isShortcutKey({ key, code, keyCode }, each));
  expect(meant).toEqual([wanted]);
});

test("people are called as they call themselves", () => {
  expect(["Main Account (main)", "Main (Other)", " "].map(shownName)).toEqual([
    "Main Account",
    "Main (Other)",
    "Zundra User",
  ]);
  expect(shortUid("usr_ABCDEFGHIJKLMNOPQRST")).toBe("usr_mnopqrst");
  expect(shortUid("usr_abcdefghij")).toBe("usr_abcdefghij");
  const user = { displayName: "Home", email: null, photoURL: null };
  const identity = { status: "signed-in", user } as Identity;
  expect(accountProfile(identity, "Account")).toMatchObject({ email: "Account", plan: "Free" });
  expect(accountProfile({ ...identity, status: "preview" }, "").prototype).toBe(true);
});

const area = (height: number, scrollHeight: number) => ({
  box: { left: 0, right: 200, top: 0, width: 200, height },
  scrollTop: 0,
  scrollHeight,
  clientHeight: height,
  isRightToLeft: false,
});
const insets = { top: 10, bottom: 28, edge: 4 };

test.each([
  ["ten times its height", area(438, 4380), 40],
  ["a hundred times its height", area(438, 43_800), 32],
  ["hardly more than fits", area(438, 439), undefined],
  ["an area too low for a bar", area(60, 600), undefined],
])("the thumb for %s", (_what, scrolled, thumbHeight) => {
  expect(barLayout(scrolled, insets)?.thumbHeight).toBe(thumbHeight);
});

test("a bar stands where lines end, and goes with what is scrolled", () => {
  const half = { ...area(438, 4380), scrollTop: 1971 };
  expect(barLayout(half, insets)).toMatchObject({ left: 188, top: 10, height: 400, thumbTop: 180 });
  expect(barLayout({ ...half, isRightToLeft: true }, insets)?.left).toBe(4);
});
