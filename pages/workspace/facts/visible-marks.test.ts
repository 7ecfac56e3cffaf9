import { expect, test } from "vitest";
import { withVisibleMarks } from "./visible-marks.ts";

test.each([
  ["a\u202Egpj.exe", String.raw`a\u202egpj.exe`],
  ["\u200Fדף.html", "\u200Fדף.html"],
])("the name %j reads as it is written", (name, shown) => {
  expect(withVisibleMarks(name)).toBe(shown);
});
