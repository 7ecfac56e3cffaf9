import { expect, test } from "vitest";
import { inWrittenOrder } from "./written-order.ts";

const blanks = "\u00A0".repeat(6);

test.each([
  ["a direction", "a\u202Eb", String.raw`a\u202eb`],
  [
    "a joiner that has nothing to join",
    "pay\u200Dpal\n\uFE0F\n",
    String.raw`pay\u200dpal` + "\n" + String.raw`\ufe0f` + "\n",
  ],
  [
    "a run of blanks that fills lines",
    `ls${blanks}rm`,
    `ls${blanks.slice(2)}${String.raw`\u00a0\u00a0`}rm`,
  ],
  ["a tower of accents", `a${"\u0301".repeat(5)}`, `a${"\u0301".repeat(4)}${String.raw`\u0301`}`],
])("%s is shown as a code", (_what, text, shown) => {
  expect(inWrittenOrder(text)).toBe(shown);
});

test("texts of any language stay as they are written", () => {
  const texts = "می‌خواهم · क्‍ष · 👩‍👩‍👧 ❤️ 1️⃣ · Corriger : « fin » · \u3000\u3000我 · Việt\r\n\tשָׁלוֹם";
  expect(inWrittenOrder(texts)).toBe(texts);
});
