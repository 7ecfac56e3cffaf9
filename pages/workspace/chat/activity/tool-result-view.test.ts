import { t } from "@zundra/localization/strings";
import { expect, test } from "vitest";
import { toolResultView } from "./tool-result-view.ts";
import { valueRows } from "./value-rows.ts";

const shared = { text: "The result was shared with the agent." };
const link = { type: "resource_link", name: "Report", uri: "https://a.example/r", size: -1 };

const deep = (depth: number): unknown => (depth === 0 ? "end" : { result: deep(depth - 1) });

test.each([
  [null, shared],
  ["Traceback (most recent call last): …", shared],
  ["QUJD".repeat(150), shared],
  ['{"cut": ', shared],
  ["Image saved to /a/b.png. Source: Google API.", shared],
  ["Created At: now\nCompleted At: later\n\nDone.", { text: "Done." }],
  ['{"message":"Done."}', { text: "Done." }],
  ["a\u202Egpj.exe", { text: String.raw`a\u202egpj.exe` }],
  [{ rows: [] }, { text: "No rows returned." }],
  [{ entries: [] }, { text: "Empty folder" }],
  [{ results: [], summary: "x" }, { text: "x" }],
  [[{ a: 1 }], { rows: [{ a: 1 }] }],
  [[1, "a", true], { text: "1\na\ntrue" }],
  [{ content: [link] }, { attachments: [{ name: "Report", uri: "https://a.example/r" }] }],
  [{ content: [] }, shared],
  [
    { contentItems: ["Found.", '{"sources": []}'].map((text) => ({ type: "inputText", text })) },
    { text: "Found." },
  ],
  [{ recursive: true, access_token: "x" }, { fields: [{ label: "Recursive", value: "Yes" }] }],
  [deep(5), { text: "end" }],
  [deep(100), shared],
])("the result %j", (result, view) => {
  expect(toolResultView(result, t)).toEqual(view);
});

test("a file of many megabytes in letters is no reason to fail", () => {
  expect(toolResultView("QUJD".repeat(4_000_000), t)).toEqual(shared);
});

test("a list of tools names each once, and at most 24", () => {
  const names = Array.from({ length: 30 }, (_, index) => `mcp__shop__tool${index}`);
  expect(toolResultView({ tools: [...names, "mcp__shop__tool0"] }, t).tools).toHaveLength(24);
  expect(toolResultView({ tools: ["grep", "grep"] }, t).tools).toHaveLength(1);
});

test("arguments are told without secrets, ids and tuning, five keys deep", () => {
  const args = {
    api_key: "s",
    start_line: 3,
    query: "x",
    a: { b: { c: { d: { e: 1, f: { g: 2 } } } } },
  };
  expect(valueRows(args, t)).toEqual([
    { label: "Query", value: "x" },
    { label: "A · B · C · D · E", value: "1" },
  ]);
  expect(valueRows({ filter: '{"tags":["a","b"]}' }, t)).toEqual([
    { label: "Filter · Tags", value: "a\nb" },
  ]);
});
