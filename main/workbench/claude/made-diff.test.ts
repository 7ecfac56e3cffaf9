import { expect, test } from "vitest";
import { applyReverseUnifiedDiff } from "../checkpoints/unified-diff.ts";
import { madeDiff } from "./made-diff.ts";

const originalFile = "{\n\ta\n\t\ta\n}\n";
const numbers = { oldStart: 1, oldLines: 4, newStart: 1, newLines: 4 };

test.each<[string, object, string, string[]]>([
  [
    "an edit",
    { oldString: "a", newString: "$&" },
    "{\n\t$&\n\t\ta\n}\n",
    [" {", "-  a", "+  $&", "     a", " }"],
  ],
  [
    "an edit everywhere",
    { oldString: "a", newString: "b", replaceAll: true },
    "{\n\tb\n\t\tb\n}\n",
    [" {", "-  a", "-    a", "+  b", "+    b", " }"],
  ],
  [
    "a new text",
    { content: "{\n\t\ta\n\tb\n}\n" },
    "{\n\t\ta\n\tb\n}\n",
    [" {", "-  a", "     a", "+  b", " }"],
  ],
])("%s can be undone though the tool shows tabs as blanks", (_name, change, after, lines) => {
  const diff = madeDiff({ ...change, originalFile, structuredPatch: [{ ...numbers, lines }] });
  expect(applyReverseUnifiedDiff(after, diff)).toBe(originalFile);
});
