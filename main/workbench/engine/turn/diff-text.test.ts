import { expect, test } from "vitest";
import { diffText } from "./diff-text.ts";

test.each([
  [undefined, "a\nb\n", "@@ -0,0 +1,2 @@\n+a\n+b"],
  ["a\nb\nc\n", "a\nx\nc\n", "@@ -2,1 +2,1 @@\n-b\n+x"],
  ["a\nc\n", "a\nb\nc\n", "@@ -1,0 +2,1 @@\n+b"],
  ["a\na\n", "a\n", "@@ -2,1 +1,0 @@\n-a"],
  ["a", "a\n", "@@ -1,1 +1,1 @@\n-a\n\\ No newline at end of file\n+a"],
  ["a\n", "a\n", ""],
  ["a\n", "", "@@ -1,1 +0,0 @@\n-a"],
])("what %j becomes in %j", (before, after, diff) => {
  expect(diffText(before, after)).toBe(diff);
});
