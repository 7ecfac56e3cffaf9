import { expect, test } from "vitest";
import {
  codeLanguageLabel,
  codeLanguageOf,
  highlightedLanguages,
} from "../../facts/artifacts/languages.ts";
import { dedentCode } from "./dedent.ts";
import { codeHighlighter, highlightTree } from "./highlighter.ts";
import { lightTokenize } from "./light-tokenizer.ts";
import { readCode } from "./read-code.ts";

test("the page names every language that the highlighter brings", () => {
  expect([...highlightedLanguages].toSorted()).toEqual(codeHighlighter.listLanguages().toSorted());
});

test.each([
  ["ts", "typescript", "TypeScript"],
  ["C++", "cpp", "C++"],
  ["src/Dockerfile.dev", "dockerfile", "src/Dockerfile.dev"],
  ["/home/a/.env.local", "ini", "/home/a/.env.local"],
  [String.raw`C:\a\b.py`, "python", String.raw`C:\a\b.py`],
  ["text", undefined, "text"],
  ["brainfog", undefined, "brainfog"],
  ["", undefined, ""],
])("the language of %j", (hint, language, label) => {
  expect([codeLanguageOf(hint), codeLanguageLabel(hint)]).toEqual([language, label]);
});

test("takes shared indentation away, and gives flat markup some", () => {
  expect(dedentCode("    a\n\n      b")).toBe("a\n\n  b");
  expect(dedentCode("  a\n b")).toBe("  a\n b");
  expect(dedentCode("<ul>\n<li>a</li>\n</ul>", "html")).toBe("<ul>\n  <li>a</li>\n</ul>");
});

test("a patch is counted, and each of its files has its own colours", () => {
  const text = "--- a/x.ts\n+++ b/x.ts\n@@\n-b\n+c\n+d\ndiff --git a/x b/y.py\n+e";
  const { diff } = readCode({ lang: "diff", text });
  expect(diff).toMatchObject({ added: 3, removed: 1 });
  expect(diff?.lines.flatMap(({ language = [] }) => language)).toEqual([
    ...Array.from({ length: 3 }, () => "typescript"),
    "python",
  ]);
  expect(readCode({ lang: "diff", text: "no diff\nat all" }).diff).toBeUndefined();
});

// Colours never change the text.
test.each([
  'const a = "x"; // note\nif (a) { return `b ${c}`; }',
  '"""open\n\'and\' # open',
  "<a href='x'>/* open",
  "$".repeat(300) + "\\'".repeat(300),
])("keeps each character of %j", (code) => {
  const textOf = (nodes: ReturnType<typeof lightTokenize>): string =>
    nodes.map((node) => (typeof node === "string" ? node : textOf(node.children))).join("");
  expect(textOf(lightTokenize(code))).toBe(code);
  expect(textOf(highlightTree(code, "typescript"))).toBe(code);
});
