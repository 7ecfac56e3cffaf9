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
    'Screen,Price\nMonitor 24",199\n"TV 40" wide",5',
    [
      ["Screen", "Price"],
      ['Monitor 24"', "199"],
      ['TV 40" wide', "5"],
    ],
  ],
  [
    'a,b\n1,\n"2",3',
    [
      ["a", "b"],
      ["1", ""],
      ["2", "3"],
    ],
  ],
  [
    "\ta\n0\t5",
    [
      ["", "a"],
      ["0", "5"],
    ],
  ],
  ['a,b\n1,"open\n2', [["a", "b"], ["1", '"open'], ["2"]]],
  [
    'Name;"a, b";Menge\nTasse;1;3',
    [
      ["Name", "a, b", "Menge"],
      ["Tasse", "1", "3"],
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
    '[{"id":1234567890123456789,"n":"\\"1234567890123456789"}]',
    [
      ["id", "n"],
      ["1234567890123456789", '"1234567890123456789'],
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
