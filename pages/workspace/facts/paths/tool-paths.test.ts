import { expect, test } from "vitest";
import {
  normalizeToolPath,
  parsePathLineRange,
  systemStepFile,
  toolLineRange,
} from "./tool-paths.ts";

test.each([
  ["C:\\work\\a.txt:12", { path: "C:\\work\\a.txt:12" }],
  ["/a/b.md:12:4", { path: "/a/b.md", lineRange: { start: 12 } }],
  ["src/x.txt#L5-L9", { path: "src/x.txt", lineRange: { start: 5, end: 9 } }],
])("the path and lines of %s", (text, parsed) => {
  expect(parsePathLineRange(text)).toEqual(parsed);
});

test.each([
  [
    { offset: 0, limit: 20 },
    { start: 1, end: 19 },
  ],
  [{ StartLine: 10, EndLine: 5 }, { start: 10 }],
  [{ offset: 0 }, undefined],
  [{ end_line: 5 }, undefined],
])("the lines that %j asks for", (args, range) => {
  expect(toolLineRange(args)).toEqual(range);
  expect(toolLineRange(args, "a.png")).toBeUndefined();
});

test("paths are compared without what systems and addresses add", () => {
  expect(normalizeToolPath(" file:///private/var/a/ ")).toBe("/var/a");
  expect(normalizeToolPath("file:///C:/code/a.ts")).toBe("C:/code/a.ts");
  const steps = "/runtime/zundra/sdk/a/b/app-data/brain/c/.system_generated/steps/7/output.txt";
  expect(systemStepFile(`file:///Users/me${steps}`)).toEqual({ step: 7, file: "output.txt" });
});
