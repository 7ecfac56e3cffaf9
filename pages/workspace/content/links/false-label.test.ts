import { expect, test } from "vitest";
import { isFalseLabel } from "./false-label.ts";

test.each([
  ["https://bank.com/login", "https://evil.example/", true],
  ["Log in at www.bank.com", "https://evil.example/", true],
  ["Sparkasse.de", "https://evil.example/login", true],
  ["paypal.co.uk – log in", "https://evil.example/", true],
  ["b\u200Bank.com", "https://evil.example/", true],
  ["🔒 bank\u2024com", "https://evil.example/", true],
  ["ｂａｎｋ．ｃｏｍ", "https://evil.example/", true],
  ["\u202Emoc.knab", "https://evil.example/", true],
  ["bank.com", "https://bank.com.evil.example/", true],
  ["bank.com/login", "https://www.bank.com/login", false],
  ["münchen.de", "https://stadt.münchen.de/", false],
  ["README.md", "https://github.com/a/b", false],
  ["Array.from()", "https://developer.mozilla.org/", false],
  ["Node.js", "https://nodejs.org/", false],
  ["The bank", "https://evil.example/", false],
])("a link %j to %s is false: %s", (label, target, expected) => {
  expect(isFalseLabel(label, target)).toBe(expected);
});
