import { expect, test } from "vitest";
import {
  changeContentAfter,
  changeDiffText,
  documentFromDiff,
  lineDiff,
  mergeFileDiffs,
} from "./change-diff.ts";

const lines = (...texts: string[]) => texts.join("\n");
const block = (start_line: number, ...given: [string, string][]) => ({
  start_line,
  lines: given.map(([action, text]) => ({ action: `LINE_ACTION_${action}`, text })),
});

test.each([
  ["a diff of its own", { diff_block: [] }, "@@\n-a\n+b", "@@\n-a\n+b", undefined],
  ["a new file", { diff_block: block(0, ["INSERT", "a"], ["INSERT", ""]) }, "", "+a\n+", "a"],
  [
    "a changed line",
    { diff_block: [block(7, ["KEEP", "a"], ["DELETE", "b"], ["INSERT", "c"])] },
    "",
    "@@ -7,2 +7,2 @@\n a\n-b\n+c",
    undefined,
  ],
  [
    "an added line that holds two",
    { diff_block: block(3, ["INSERT", "// tidy\n leak()"]) },
    "",
    "@@ -3,0 +3,2 @@\n+// tidy\n+ leak()",
    undefined,
  ],
  ["a written text", { CodeContent: "a\r\nb" }, "", "+a\r\n+b", "a\r\nb"],
  ["a written text whose last line has an end", { CodeContent: "a\nb\n" }, "", "+a\n+b", "a\nb\n"],
  ["a replacement", { old_string: "a\nb", new_string: "a\nc" }, "", " a\n-b\n+c", undefined],
  [
    "several replacements",
    { ReplacementChunks: [{ TargetContent: "a", ReplacementContent: "b" }, { Replacement: "c" }] },
    "",
    "-a\n+b\n@@\n+c",
    undefined,
  ],
  ["nothing", {}, "", "", undefined],
])("the diff and content of %s", (_, edit, diff, expected, content) => {
  const change = { path: "a.txt", diff };
  expect(changeDiffText(change, { arguments: edit })).toBe(expected);
  expect(changeContentAfter(change, { arguments: edit })).toBe(content);
});

test.each([
  [{ kind: { type: "add" }, diff: "one\n- two\n" }, "+one\n+- two", "one\n- two"],
  [
    { kind: { type: "add" }, diff: "--- Waters.\nplants = 3\n" },
    "+--- Waters.\n+plants = 3",
    "--- Waters.\nplants = 3",
  ],
  [{ kind: { type: "delete" }, diff: "- gone\n" }, "-- gone", undefined],
  [{ kind: "add", diff: "+one\n+two" }, "+one\n+two", "one\ntwo"],
])("the text of a whole file %j is a change of every line", (change, diff, content) => {
  expect(changeDiffText({ path: "a.txt", ...change })).toBe(diff);
  expect(changeContentAfter({ path: "a.txt", ...change })).toBe(content);
});

test("where a file has gone is no line of it", () => {
  const kind = { type: "update", move_path: "/b.txt" };
  const diff = "@@ -1 +1 @@\n-a\n+b\n";
  const change = { path: "/a.txt", kind, diff: `${diff}\n\nMoved to: /b.txt` };
  expect(changeDiffText(change)).toBe(diff);
});

test("a replacement shows two lines around the difference", () => {
  const before = lines("1", "2", "3", "old", "4", "5", "6");
  expect(lineDiff(before, before.replace("old", "new"))).toBe(
    lines(" 2", " 3", "-old", "+new", " 4", " 5"),
  );
});

test.each([
  ["", "", ""],
  ["+a", "", "+a"],
  ["+old 1\n+old 2", "+new", "+new"],
  ["+a\n+b", "@@ -2 +2 @@\n+x", "+a\n+b\n@@ -2 +2 @@\n+x"],
  ["+a\n+b", "@@ -1 +1 @@\n a\n+x\n b", "+a\n+x\n+b"],
  ["+a\n+b", "@@ -1 +1 @@\n a\n-b", "+a\n+b\n@@ -1 +1 @@\n a\n-b"],
  ["+a\n+b\n+c", "@@ -1 +1 @@\n a\n+x", "+a\n+b\n+c\n@@ -1 +1 @@\n a\n+x"],
  ["-a\n+b", " b\n+c\n", "-a\n+b\n b\n+c"],
])("%j and then %j", (earlier, later, merged) => {
  expect(mergeFileDiffs(earlier, later)).toBe(merged);
});

test("a page is rebuilt from a diff that holds it whole", () => {
  const diff = lines("--- a", "+++ b", "@@ -1 +1 @@", " <!DOCTYPE html>", "-<p>old", "+<p>new");
  expect(documentFromDiff(diff)).toBe("<!DOCTYPE html>\n<p>new");
  expect(documentFromDiff(diff, "old")).toBe("<!DOCTYPE html>\n<p>old");
  expect(documentFromDiff("+text")).toBeUndefined();
  expect(documentFromDiff(" <svg >\n-x")).toBeUndefined();
});
