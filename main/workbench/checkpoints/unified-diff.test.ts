import { expect, test } from "vitest";
import { workTime } from "../../../tests/work-time.ts";
import { computeLineEdits } from "./line-edits.ts";
import { threeWayReverseMerge } from "./three-way-merge.ts";
import { applyReverseUnifiedDiff } from "./unified-diff.ts";

const numbered = (count: number) => Array.from({ length: count }, (_, i) => `line ${i}`);
const moved = (by: number) => [...numbered(by), "new", "end"].join("\n");

test.each([
  ["a changed line", "a\nnew\nc", "@@ -1,3 +1,3 @@\n a\n-old\n+new\n c", "a\nold\nc"],
  ["lines that were only removed", "1\n2\n3\n4\n5", "@@ -5 +4,0 @@\n-gone", "1\n2\n3\n4\ngone\n5"],
  ["other line breaks than the diff's", "a\r\nnew\r\n", "@@ -2 +2 @@\n-old\n+new", "a\r\nold\r\n"],
  ["a hunk 40 lines off", moved(40), "@@ -1 +1 @@\n-old\n+new", moved(40).replace("new", "old")],
  ["a hunk 41 lines off", moved(41), "@@ -1 +1 @@\n-old\n+new", null],
  ["no hunk", "a", "a", null],
])("reversing a diff: %s", (_name, after, diff, before) => {
  expect(applyReverseUnifiedDiff(after, diff)).toBe(before);
});

test.each([
  ["edits on adjacent lines merge", "a\nB\nc", "a\nb\nc", "a\nB\nC", "a\nb\nC"],
  ["edits of one line compete", "a\nB\nc", "a\nb\nc", "a\nX\nc", null],
  [
    "the same edit on both sides counts once",
    "a\nB\nc\nD",
    "a\nb\nc\nd",
    "a\nb\nc\nD",
    "a\nb\nc\nd",
  ],
  ["insertions at one place compete", "a\nc", "a\n1\nc", "a\n2\nc", null],
  ["the disk's line breaks stay", "a\nB\nc", "a\nb\nc", "a\r\nB\r\nC", "a\r\nb\r\nC"],
  [
    "one odd line break stays the only one",
    "a\nB\nc\nd",
    "a\nb\n\nc\nd",
    "a\nB\nc\r\nD",
    "a\nb\n\nc\r\nD",
  ],
])("undoing beside later changes: %s", (_name, base, target, disk, merged) => {
  expect(threeWayReverseMerge(base, target, disk)).toBe(merged);
});

test("a difference of too many lines is told as one block", () => {
  const changed = (count: number) => numbered(count).map((line, i) => (i % 2 ? line : `${line}!`));
  expect(computeLineEdits(numbered(600), changed(600))).toHaveLength(300);
  expect(computeLineEdits(numbered(700), changed(700))).toHaveLength(1);
});

test("a large diff is reversed in no time", () => {
  const lines = numbered(100_000);
  const places = Array.from({ length: 5000 }, (_, hunk) => hunk * 20);
  const hunks = places.map((at) => `@@ -${at + 1} +${at + 1} @@\n-old ${at}\n+line ${at}`);
  const before = lines.map((line, at) => (at % 20 === 0 ? `old ${at}` : line));
  const start = workTime();
  expect(applyReverseUnifiedDiff(lines.join("\n"), hunks.join("\n"))).toBe(before.join("\n"));
  expect(workTime() - start).toBeLessThan(5000);
});
