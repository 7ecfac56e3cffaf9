import { expect, test } from "vitest";
import { textStart } from "./values.ts";

test.each([
  ["short", 9, "short"],
  ["a long text", 6, "a long"],
  ["Hi 👋🏽", 5, "Hi "],
  [`${"x".repeat(100)}👩‍👩‍👧‍👦!`, 110, "x".repeat(100)],
  ["🇩🇪🇫🇷", 6, "🇩🇪"],
  ["abc", 0, ""],
])("%j is cut to %d characters between whole ones", (text, length, start) => {
  expect(textStart(text, length)).toBe(start);
});
