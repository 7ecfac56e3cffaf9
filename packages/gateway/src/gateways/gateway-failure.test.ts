import { expect, test } from "vitest";
import { unwrapFailure } from "./gateway-failure.ts";

test.each([
  ["API Error: 402 [zundra:credits] None is left.", "[zundra:credits] None is left."],
  ["API Error: 402 Your balance is too low.", "API Error: 402 Your balance is too low."],
  [
    "unexpected status 503 Service Unavailable: [zundra:quota] Too busy., url: http://127.0.0.1:1/v1/responses",
    "[zundra:quota] Too busy.",
  ],
  [
    "unexpected status 401 Unauthorized: No, url: https://a.test",
    "unexpected status 401 Unauthorized: No, url: https://a.test",
  ],
  ["stream disconnected", "stream disconnected"],
])("a failure comes back from its agent in our words, where they are ours: %s", (text, words) => {
  expect(unwrapFailure(text)).toBe(words);
});
