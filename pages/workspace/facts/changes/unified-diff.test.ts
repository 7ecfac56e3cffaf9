import { expect, test } from "vitest";
import { parseUnifiedDiff } from "./unified-diff.ts";

const read = (text: string) =>
  parseUnifiedDiff(text).lines.map(
    ({ kind, body, oldNo, newNo }) => `${oldNo ?? ""}:${newNo ?? ""} ${kind} ${body}`,
  );

test("lines are counted from where the diff says, or from the first", () => {
  const header = "diff --git a/x b/x\n--- a/x\n+++ b/x";
  expect(read(`${header}\n@@ -10,2 +10,2 @@\n same\n-old\n+new\n`).slice(3)).toEqual([
    ": hunk @@ -10,2 +10,2 @@",
    "10:10 ctx same",
    "11: del old",
    ":11 add new",
  ]);
  expect(read("+one\n+two")).toEqual([":1 add one", ":2 add two"]);
  expect(parseUnifiedDiff("+one\n+two\n-three")).toMatchObject({ added: 2, removed: 1 });
  expect(parseUnifiedDiff(" \n")).toEqual({ added: 0, removed: 0, lines: [] });
});
