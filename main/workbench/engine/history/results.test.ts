import { linkSync, mkdirSync, mkdtempSync, realpathSync, rmSync, truncateSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TurnItem } from "@zundra/protocol/records/turn";
import Database from "libsql";
import { expect, onTestFinished, test } from "vitest";
import { recoverZundraSessionResults, type ResultCandidate } from "./conversation-database.ts";
import { isZundraResultTool } from "./result-tools.ts";
import { zundraSearchOutput, zundraStepError } from "./step-results.ts";
import { recoverZundraSearchResults } from "./stored-results.ts";

const id = "0123abcd-0000-4000-8000-0123456789ab";

type Field = [number: number, content: string | Field[]];

/** A message in the wire format that the engine writes. */
function wire(fields: Field[]): Buffer {
  return Buffer.concat(
    fields.map(([number, content]) => {
      const bytes = typeof content === "string" ? Buffer.from(content) : wire(content);
      const length = [(bytes.length % 128) + 128, Math.floor(bytes.length / 128)];
      const key = number * 8 + 2;
      return Buffer.concat([Buffer.from([(key % 128) + 128, key >> 7, ...length]), bytes]);
    }),
  );
}

const call = (callId: string, tool: string): Field => [
  5,
  [
    [
      4,
      [
        [1, callId],
        [2, tool],
      ],
    ],
  ],
];
const text = (answer: string): Field => [140, [[2, [[1, answer]]]]];
const search: Field = [
  42,
  [
    [1, "beans"],
    [
      2,
      [
        [3, "https://a.example"],
        [4, "A"],
      ],
    ],
    [5, "Green."],
  ],
];
const error = (reason: string): Field => [31, [[2, reason]]];

interface Row {
  type: number;
  payload: Buffer;
  metadata: unknown;
}
const row = (type: number, callId: string, tool: string, ...more: Field[]): Row => ({
  type,
  payload: wire([call(callId, tool), ...more]),
  metadata: Buffer.from(`..${callId}..`),
});

function makeRoot(): string {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "engine-results-")));
  onTestFinished(() => rmSync(root, { recursive: true }));
  return root;
}

function writeDatabase(home: string, rows: Row[]): string {
  const folder = join(home, ".gemini/antigravity-cli/conversations");
  mkdirSync(folder, { recursive: true });
  const path = join(folder, `${id}.db`);
  const database = new Database(path);
  database.exec("CREATE TABLE steps (step_type, step_payload, step_format, metadata)");
  const insert = database.prepare("INSERT INTO steps VALUES (?, ?, 0, ?)");
  for (const { type, payload, metadata } of rows) insert.run([type, payload, metadata]);
  database.close();
  return path;
}

function recover(rows: Row[], tool = "search_web", harm: (path: string) => void = () => undefined) {
  const home = makeRoot();
  harm(writeDatabase(home, rows));
  const item: ResultCandidate = { tool, callId: "c1", resultRecoveryError: true };
  return [recoverZundraSessionResults(home, id, [item]), item] as const;
}

const found = {
  query: "beans",
  text: "Green.",
  sources: [{ url: "https://a.example", title: "A" }],
};

test("a search and a page that were saved without their results get them from the engine's records", () => {
  const [count, item] = recover([
    row(33, "c1", "search_web", search),
    row(33, "c2", "search_web", search),
  ]);
  expect([count, item.result]).toMatchObject([1, { structuredContent: found }]);
  expect(item).not.toHaveProperty("resultRecoveryError");
  const [, page] = recover([row(132, "c1", "read_url", text("The page."))], "read_url");
  expect(page.result).toEqual({ content: [{ type: "text", text: "The page." }] });
  const [, failed] = recover([row(132, "c1", "read_url", error(" No way. "))], "read_url");
  expect(failed.error).toBe("No way.");
});

const good = row(33, "c1", "search_web", search);
test.each<[string, Row[], ((path: string) => void)?]>([
  ["two results", [good, good]],
  ["another tool", [row(33, "c1", "web_search", search)]],
  ["another call", [{ ...good, payload: wire([call("c", "search_web"), search]) }]],
  [
    "a step that is too long",
    [{ ...good, payload: Buffer.concat([good.payload, Buffer.alloc(4_194_304)]) }],
  ],
  ["a step that is cut", [{ ...good, payload: good.payload.subarray(0, -1) }]],
  ["a second name of the file", [good], (path) => linkSync(path, `${path}.second`)],
  ["a database that is cut", [good], (path) => truncateSync(path, 5000)],
  ["a database that is too large", [good], (path) => truncateSync(path, 2 ** 28)],
  [
    "a database in use",
    [good],
    (path) => {
      const other = new Database(path);
      other.exec("BEGIN EXCLUSIVE");
      onTestFinished(() => void other.close());
    },
  ],
])("what is doubtful fills nothing, and does no harm: %s", (_name, rows, harm) => {
  expect(recover(rows, "search_web", harm)).toEqual([
    0,
    { tool: "search_web", callId: "c1", resultRecoveryError: true },
  ]);
});

const item = (): TurnItem => ({
  id: "i",
  type: "dynamicToolCall",
  tool: "search_web",
  callId: "c1",
});

const turn = () => ({
  transport: "acp" as const,
  items: [{ id: "h", type: "collaborationAgent", items: [item()] }],
});

test("a stored turn is completed from the homes of its own chat, at any depth", () => {
  const root = makeRoot();
  const homes = join(root, "runtime/zundra/acp/1.5.9", id);
  writeDatabase(join(homes, "a".repeat(64)), [good]);
  const stored = turn();
  expect(recoverZundraSearchResults(root, { id, turns: [stored] })).toBe(1);
  expect(stored.items[0]?.items[0]?.result).toMatchObject({ structuredContent: found });
  expect(recoverZundraSearchResults(root, { id: id.replace("0", "1"), turns: [turn()] })).toBe(0);
  expect(recoverZundraSearchResults(root, { id, turns: [{ ...turn(), transport: "cli" }] })).toBe(
    0,
  );
  // The same call in two homes: nobody knows which is meant.
  writeDatabase(join(homes, "b".repeat(64)), [good]);
  expect(recoverZundraSearchResults(root, { id, turns: [turn()] })).toBe(0);
});

const done = "CORTEX_STEP_STATUS_DONE";
const parts = (words: string) => ({ content: [{ type: "text", text: words }] });
test.each<[string, Record<string, unknown>, object | undefined]>([
  ["a search", { searchWeb: { query: "q", summary: "s" } }, { structuredContent: { text: "s" } }],
  ["one that works", { status: "CORTEX_STEP_STATUS_RUNNING", searchWeb: {} }, undefined],
  [
    "a page that was forbidden",
    { readUrlContent: { url: "u", userRejected: true, webDocument: { text: "t" } } },
    { structuredContent: { items: [{ url: "u", title: "u", retrievalStatus: "blocked" }] } },
  ],
  [
    "a page without text",
    { status: done, readUrlContent: { webDocument: { chunks: [{ text: "" }] } } },
    { structuredContent: { items: [{ content: "", retrievalStatus: "empty" }] } },
  ],
  [
    "pieces",
    { viewContentChunk: { croppedItem: { chunks: [{ text: "a" }, { text: "" }, { text: "b" }] } } },
    parts("a\n\nb"),
  ],
  ["a number", { generic: { result: { result: 42 } } }, parts("42")],
  [
    "a record",
    { generic: { result: { resultStruct: { a: 1 } } } },
    { ...parts('{"a":1}'), structuredContent: { a: 1 } },
  ],
  ["a whole result", { generic: { result: { result: parts("x") } } }, parts("x")],
  ["nothing", { generic: { result: {} } }, undefined],
])("the engine's step becomes a tool's result: %s", (_name, step, expected) => {
  expect([zundraSearchOutput(step)]).toMatchObject([expected]);
});

test("the reason of a failed step is the first that says something", () => {
  const reasons = ["   ", { shortError: " x " }, { message: "", error: { message: "inner" } }, 5];
  const told = reasons.map((error) => zundraStepError({ error }));
  expect(told).toEqual([undefined, "x", "inner", undefined]);
});

test("only the engine's own searches and our own tools may come without a result", () => {
  const names = [
    "ask_question",
    "mcp__zundra_tools__render_chart",
    "mcp_other_render_chart",
    "generate_image",
  ];
  expect(names.map(isZundraResultTool)).toEqual([true, true, false, false]);
});
