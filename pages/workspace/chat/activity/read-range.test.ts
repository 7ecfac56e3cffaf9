import { expect, test } from "vitest";
import { readResultRange } from "./read-range.ts";
import { stripReadFileHeader } from "./result-text.ts";

const header = "Created At: now\nFile Path: a\nTotal Lines: 9\n";

const read = (lines: string) => ({
  tool: "view_file",
  arguments: { toolSummary: "Lines 2-9" },
  result: `${header}Showing lines 2 to 3\n${lines}`,
});

test("a read proves its range by its line numbers alone", () => {
  expect(readResultRange(read("2: a: b\n3: c"))).toEqual({
    requested: { start: 2, end: 9 },
    range: { start: 2, end: 3 },
    recorded: true,
    content: "a: b\nc",
  });
  expect(readResultRange(read("2: a\n4: c")).range).toBeUndefined();
  expect(readResultRange(read("2: a")).range).toBeUndefined();
});

test("a file that was read is shown without what the tool adds", () => {
  const footer = "\nThe above content does not show the entire file contents.";
  expect(stripReadFileHeader(`${header}Showing lines 1 to 2\n1:   a\n2: b${footer}`)).toBe(
    "  a\nb",
  );
  expect(stripReadFileHeader("  a\n2: b")).toBe("  a\n2: b");
});
