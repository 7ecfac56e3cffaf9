import { expect, test } from "vitest";
import { requiredTexts, searchFor } from "./line-search.ts";

test("lines are found in either letter case, numbered, and cut when they are long", () => {
  const text = `Render\r\nnone\r\n  RENDER(${"x".repeat(2000)})`;
  const long = `  RENDER(${"x".repeat(991)}`;
  for (const search of [searchFor("render", false), searchFor("^ *rEnd[^o]r", true)]) {
    expect(search(text, 9)).toEqual([
      { line: 1, text: "Render" },
      { line: 3, text: long },
    ]);
    expect(search(text, 1)).toHaveLength(1);
  }
  expect(searchFor(" none", false)(text, 9)).toEqual([]);
  expect(searchFor("straße", false)("STRAßE", 9)).toHaveLength(1);
});

test.each<[expression: string, required: string[], line: string]>([
  ["theneed(le|x)", ["theneed"], "TheNeedX"],
  ["import.*from", ["import", "from"], "import a from b"],
  ["ab{2}cd?ef", ["ef"], "abbcef"],
  ["ab{10,20}c", [], `a${"b".repeat(12)}c`],
  ["one|two", [], "two"],
  ["(one)?(two(three))* and", [" and"], " and"],
  ["[abc]+\\.render\\(", ["render"], "a.render("],
  ["[]ab]cd", ["cd"], "]cd"],
  ["class", ["cla"], "claſs"],
  ["kelvin", ["kelvin"], "\u212aelvin"],
  ["\\x41bc", [], "Abc"],
  ["\\Qa|b\\E", [], "a|b"],
  ["(?-i)Abc", [], "Abc"],
  ["[[:alpha:]bc]de", [], "xde"],
])("%s needs %j, and finds %j", (expression, required, line) => {
  expect(requiredTexts(expression)).toEqual(required);
  expect(searchFor(expression, true)(line, 1)).toHaveLength(1);
});
