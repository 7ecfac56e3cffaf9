import { t } from "@zundra/localization/strings";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { inSidebarOrder, type ListedAssistant } from "./sidebar-order.ts";
import { assistantTimeLabel } from "./time-label.ts";

beforeEach(() => vi.stubGlobal("document", { documentElement: { lang: "en" } }));
afterEach(() => vi.unstubAllGlobals());

const assistant = (id: string, more: Partial<ListedAssistant> = {}): ListedAssistant => ({
  id,
  roleKind: "specialist",
  pinned: false,
  time: "",
  ...more,
});

test("assistants stand where the user put them, new ones above, pinned ones first", () => {
  const bots = [
    assistant("old", { time: "2027-01-01" }),
    assistant("second"),
    assistant("pinned", { pinned: true }),
    assistant("chief", { roleKind: "chief-of-staff", time: "2027-01-01" }),
    assistant("first", { time: "2026-01-01" }),
    assistant("new", { time: "2027-01-02" }),
  ];
  const ids = inSidebarOrder(bots, ["first", "gone", "second"]).map(({ id }) => id);
  expect(ids).toEqual(["pinned", "new", "chief", "old", "first", "second"]);
});

test.each([
  ["2027-01-08T07:05:00", "07:05"],
  ["2027-01-07T23:00:00", "Yesterday"],
  ["2027-01-05T12:00:00", "Tue"],
  ["2027-01-01T09:00:00", "Jan 1"],
  ["2026-12-24T09:00:00", "12/24/26"],
  ["2027-01-09T09:00:00", "Jan 9"],
  ["never", ""],
])("%s is told as %j", (time, label) => {
  expect(assistantTimeLabel(time, t, new Date("2027-01-08T10:00:00"))).toBe(label);
});
