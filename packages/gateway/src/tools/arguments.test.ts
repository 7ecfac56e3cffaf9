import { expect, test } from "vitest";
import { workTime } from "../../../../tests/work-time.ts";
import { canonicalToolArguments } from "./arguments.ts";
import { choice, flag, list, number, object, text, texts } from "./definition.ts";

const schema = object({
  file_id: text("A file."),
  count: number("How many."),
  is_open: flag("Whether it is open."),
  shape: choice("Its form.", ["wide", "high"]),
  urls: texts("Pages."),
  table: list("Rows of cells.", { type: "array" }),
  rows: list("Rows.", object({ label: text("Its name."), value: number("Its size.") })),
});

test.each([
  [{ fileId: 12 }, { file_id: "12" }],
  [
    { fileId: "a", file_id: "b" },
    { fileId: "a", file_id: "b" },
  ],
  [
    { count: " 4 ", is_open: "true", shape: "High" },
    { count: 4, is_open: true, shape: "high" },
  ],
  [
    { count: "four", shape: "round" },
    { count: "four", shape: "round" },
  ],
  [{ urls: "https://a.example/?a=1,2" }, { urls: ["https://a.example/?a=1,2"] }],
  [
    { urls: "https://a.example/, https://b.example/" },
    { urls: ["https://a.example/", "https://b.example/"] },
  ],
  [{ urls: "1,200, 900" }, { urls: ["1,200", "900"] }],
  [{ table: "Tea,2\nCake,3" }, { table: "Tea,2\nCake,3" }],
  [{ urls: '["a", "b"]' }, { urls: ["a", "b"] }],
  [{ rows: '[{"label": 2027, "value": "3"}]' }, { rows: [{ label: "2027", value: 3 }] }],
  [{ other: null, more: "1" }, { more: "1" }],
])("%j is read as %j", (given, expected) => {
  expect(canonicalToolArguments(given, schema)).toEqual(expected);
});

test("a megabyte of blanks between addresses takes no time", () => {
  const start = workTime();
  canonicalToolArguments({ urls: `a${" ".repeat(1_000_000)}b` }, schema);
  expect(workTime() - start).toBeLessThan(1_000);
});
