import { expect, test } from "vitest";
import { isOwnFeed } from "./calendar-feed.ts";

const host = "api.zundra.test";
const feed = `https://${host}/v1/cal/${"a".repeat(43)}.ics`;

test("only the service's own calendars are handed on", () => {
  expect(isOwnFeed(feed, host)).toBe(true);
  for (const foreign of [
    undefined,
    feed.replace("api.", "other."),
    feed.replace("aa", "a"),
    feed.replace(".ics", ""),
    `${feed}?x`,
  ]) {
    expect(isOwnFeed(foreign, host)).toBe(false);
  }
  expect(isOwnFeed(feed, undefined)).toBe(false);
});
