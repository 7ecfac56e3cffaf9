import { expect, test } from "vitest";
import { readDiffLines } from "./diff-lines.ts";

const names = ["diff --git a/x b/x", "index 1a2b3c..4d5e6f 100644", "--- a/x", "+++ b/x"];

test.each([
  [
    "a deleted comment and an added sum are no names of files",
    "change",
    [
      ...names,
      "@@ -10,4 +10,3 @@",
      " same",
      "--- only the owner",
      "+++i;",
      "----",
      " end",
      ...names,
    ],
    ["meta", "meta", "meta", "meta", "hunk", "10:10", "11:", ":11", "12:", "13:12", "meta", "meta"],
  ],
  ["neither are they without a header", "change", ["--- a", "+++ b", " c"], ["1:", ":1", "2:2"]],
  [
    "a part that is longer than it says hides nothing, and the next file has its names",
    "change",
    ["@@ -1 +1 @@", "-a", "+b", "--- c", "--- a/y", "+++ b/y", "@@ -5 +5 @@", " d"],
    ["hunk", "1:", ":1", "2:", "meta", "meta", "hunk", "5:5"],
  ],
  [
    "a patch as people write it",
    "patch",
    ["--- a/x", "+++ b/x", "@@ main()", "-a", String.raw`\ No newline at end of file`],
    ["meta", "meta", "hunk", ":", "meta"],
  ],
  [
    "a patch whose part is shorter than it says",
    "patch",
    ["--- a/x", "+++ b/x", "@@ -1,9 +1,9 @@", "-a", "--- a/y", "+++ b/y", "@@ -5 +5 @@", "--- c"],
    ["meta", "meta", "hunk", "1:", "meta", "meta", "hunk", "5:"],
  ],
] as const)("%s", (_, form, lines, expected) => {
  const read = readDiffLines(lines.join("\n"), form).map(({ kind, oldNo = "", newNo = "" }) =>
    kind === "meta" || kind === "hunk" ? kind : `${oldNo}:${newNo}`,
  );
  expect(read.slice(0, expected.length)).toEqual(expected);
});
