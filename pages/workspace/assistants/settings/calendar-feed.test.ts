import { expect, test } from "vitest";
import { checkedFeed } from "./calendar-feed.ts";

const host = "api.zundra.test";
const feed = `https://${host}/v1/cal/${"a".repeat(43)}.ics`;

test("only the service's own calendars are handed on", () => {
  expect(checkedFeed(feed, host)).toBe(feed);
  for (const foreign of [
    undefined,
    feed.replace("api.", "other."),
    feed.replace("aa", "a"),
    feed.replace(".ics", ""),
    `${feed}?x`,
  ]) {
    expect(() => checkedFeed(foreign, host)).toThrow("Unexpected calendar address");
  }
  expect(() => checkedFeed(feed, undefined)).toThrow("Unexpected calendar address");
});
