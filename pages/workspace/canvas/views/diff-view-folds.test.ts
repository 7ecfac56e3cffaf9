import { expect, test } from "vitest";
import { unchangedFolds } from "./diff-view-folds.ts";

const lines = (count: number, ...changed: number[]) =>
  Array.from({ length: count }, (_, index) => ({ kind: changed.includes(index) ? "add" : "ctx" }));

test.each([
  ["nothing changed", lines(40), []],
  ["two changes far apart", lines(22, 0, 21), ["6-15"]],
  ["too little between two changes", lines(19, 0, 18), []],
  ["long beginnings and ends", lines(40, 20), ["0-14", "26-39"]],
])("%s", (_case, given, folds) => {
  expect(unchangedFolds(given).map(({ id }) => id)).toEqual(folds);
});
