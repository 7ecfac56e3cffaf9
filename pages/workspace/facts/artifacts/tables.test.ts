import { expect, test } from "vitest";
import { parseDelimitedTable, parseJsonTable } from "./tables.ts";

test.each([
  ['a,b\n"1, ""one""",2\r\n\n3', [["a", "b"], ['1, "one"', "2"], ["3"]]],
  [
    "a\tb\n1,5\t2",
    [
      ["a", "b"],
      ["1,5", "2"],
    ],
  ],
  [
    'a,b\n1,"open\n2',
    [
      ["a", "b"],
      ["1", "open\n2"],
    ],
  ],
])("reads %j", (text, [headers, ...rows]) => {
  expect(parseDelimitedTable(text)).toEqual({ headers, rows });
});

test.each([
  [
    '[{"a":1},{"b":{"c":2}}]',
    [
      ["a", "b"],
      ["1", ""],
      ["", '{"c":2}'],
    ],
  ],
  [
    '{"rows":[["x",null],[true,"y"]]}',
    [
      ["x", "Col 2"],
      ["true", "y"],
    ],
  ],
])("reads the rows of %j", (text, [headers, ...rows]) => {
  expect(parseJsonTable(text)).toEqual({ headers, rows });
});

test.each(["{", "[]", '"text"', '{"a":1}', "[1,2]"])("%j holds no rows", (text) => {
  expect(parseJsonTable(text)).toBeUndefined();
});
