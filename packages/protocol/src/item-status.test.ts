import { describe, expect, it } from "vitest";
import { mergeToolItem, settleItemStatuses, settleStatus } from "./item-status.ts";

it("takes everything of a newer version but late progress", () => {
  const merged = mergeToolItem(
    { status: "completed", name: "a", text: "old" },
    { status: "inProgress", name: "a", text: "new" },
  );
  expect(merged).toEqual({ status: "completed", name: "a", text: "new" });
});

describe("the end of a turn", () => {
  const child = { type: "mcpToolCall", status: "pending" };
  const open = { type: "mcpToolCall", status: "running", items: [child] };

  it.each([
    ["completed", "interrupted"],
    ["failed", "failed"],
  ])("%s settles what was in flight", (turnStatus, status) => {
    const items = [{ ...child, status }];
    expect(settleItemStatuses(open, turnStatus)).toEqual({ ...open, status, items });
  });

  it("leaves alone what ends by itself, what is done, and everything while the turn runs", () => {
    const message = { type: "userMessage", status: "inProgress" };
    const done = { type: "mcpToolCall", status: "completed", items: [{ status: "failed" }] };
    expect(settleItemStatuses(message, "completed")).toBe(message);
    expect(settleItemStatuses(done, "completed")).toBe(done);
    expect(settleItemStatuses(open, "waiting")).toBe(open);
  });
});

it.each([
  ["running", "completed", "interrupted"],
  ["running", "declined", "declined"],
  ["running", "inProgress", "running"],
  ["completed", "failed", "completed"],
])("a part %s in a whole %s is %s", (status, whole, expected) => {
  expect(settleStatus(status, whole)).toBe(expected);
});
