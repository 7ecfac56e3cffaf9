import { expect, test } from "vitest";
import { describeWebUrl, isShieldExemptHost, withoutHost } from "./shield-facts.ts";

test.each([
  ["https://www.Tides.example./a", "tides.example", false, false],
  ["http://app.localhost:3000", "app.localhost", true, false],
  ["https://youtu.be/x", "youtube.com", false, true],
  ["about:blank", "", false, false],
])("the shield knows %j as %j", (address, host, isLocal, isYouTube) => {
  expect(describeWebUrl(address)).toMatchObject({ host, isLocal, isYouTube });
});

test.each([
  ["https://news.tides.example", "www.tides.example.", true],
  ["https://tides.example", "news.tides.example", false],
  ["https://nottides.example", "tides.example", false],
  ["https://youtu.be/x", "youtube.com", true],
  ["https://tides.example", " ", false],
])("%j is let through by an entry for %j: %j", (address, entry, isExempt) => {
  const page = describeWebUrl(address);
  expect(isShieldExemptHost(page, [entry])).toBe(isExempt);
  expect(withoutHost(page, [entry, "other.example"])).toEqual(
    isExempt ? ["other.example"] : [entry, "other.example"],
  );
});
