import { expect, it } from "vitest";
import { workTime } from "../../../tests/work-time.ts";
import {
  formatMention,
  parseLineQuery,
  parseMentionAtCaret,
  rankPathMatch,
  textMentions,
} from "./mentions.ts";

it.each([
  ['see @"my fi', { start: 4, raw: '"my fi', query: "my fi" }],
  ['@"a \\"b', { start: 0, raw: '"a \\"b', query: 'a "b' }],
  ["x @files:src/app x", { start: 2, raw: "files:src/app x", query: "files:src/app x" }],
  ["(@no", { start: 1, raw: "no", query: "no" }],
  ["@", { start: 0, raw: "", query: "" }],
  ["mail a@b", null],
  ["path/@x", null],
  ["@my fi", null],
  ['@"my file" ', null],
])("in %j stands %j", (text, expected) => {
  expect(parseMentionAtCaret(text)).toEqual(expected);
});

it("takes a simple mention as it is typed", () => {
  const simple = { simple: true };
  expect(parseMentionAtCaret('see @"my fi', simple)).toEqual({
    start: 4,
    raw: '"my fi',
    query: '"my fi',
  });
  expect(parseMentionAtCaret("@a\nb", simple)).toBeNull();
});

it("quotes only names that need it", () => {
  expect(formatMention("notes.txt")).toBe("@notes.txt");
  expect(formatMention('my "file".txt')).toBe('@"my \\"file\\".txt"');
});

it.each([
  ["see @notes, then", "@notes", true],
  ["看@notes。", "@notes", true],
  ["x@notes", "@notes", false],
  ["@notesx @notes", "@notes", true],
  ["@notes.txt", "@notes", true],
  ["@notes-2", "@notes", false],
  ['@"my file"s', '@"my file"', true],
  ["@notes", "", false],
])("%j mentions %j: %s", (text, token, expected) => {
  expect(textMentions(text, token)).toBe(expected);
});

it.each([
  ["app.txt#L7", { query: "app.txt", startLine: 7, endLine: 7 }],
  ["a#L1#L20-L30", { query: "a#L1", startLine: 20, endLine: 30 }],
  ["app.txt#L20-L10", { query: "app.txt#L20-L10" }],
  ["app.txt#L0", { query: "app.txt#L0" }],
  ["app.txt#L1-1000001", { query: "app.txt#L1-1000001" }],
])("reads the lines of %s", (query, expected) => {
  expect(parseLineQuery(query)).toEqual(expected);
});

it.each([
  ["src/Main.txt", "main.txt", 0],
  ["src/Main.txt", "main", 1],
  ["src/Main/", "ai", 2],
  ["src/Main.txt", "c/m", 3],
  ["src/main.txt", "mtx", 10 + (7 - 4) / 8],
  ["src/main.txt", "s/mt", 10 + (9 - 4) / 12],
  ["/home/Garden", "here", Infinity],
  ["abc", "cb", Infinity],
  ["src/Main.txt", "", 22],
  ["main", "", 0],
  ["Gru\u0308ße.txt", "gr\u00fcsse", 1],
])("ranks %s for %j as %s", (path, query, expected) => {
  expect(rankPathMatch(path, query)).toBe(expected);
});

it.each(["@", "@files:", '@"', '\\"', "#L1", "a"])("reads a megabyte of %j soon", (piece) => {
  const text = `@"${piece.repeat(1_000_000 / piece.length)} `;
  const started = workTime();
  parseMentionAtCaret(text);
  parseMentionAtCaret(text, { simple: true });
  parseLineQuery(text);
  textMentions(text, "@");
  rankPathMatch(text, text.slice(1));
  expect(workTime() - started).toBeLessThan(4000);
});
