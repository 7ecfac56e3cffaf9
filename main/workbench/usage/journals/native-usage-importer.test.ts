import { appendFileSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { UsageStore } from "../usage-store.ts";
import { journalHomes } from "./journal-homes.ts";
import { NativeUsageImporter, type NativeImportOptions } from "./native-usage-importer.ts";

let home: string;
let store: UsageStore;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "journals-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  store = new UsageStore(home, { onProblem: fail });
});

const fail = (error: unknown) => expect.fail(String(error));

const text = (lines: readonly object[]) =>
  lines
    .map((line) => `${JSON.stringify({ timestamp: "2026-05-04T10:00:00Z", ...line })}\n`)
    .join("");

function write(path: string, lines: readonly object[], end = ""): string {
  const file = join(home, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text(lines) + end);
  return file;
}

async function importAll(options: Partial<NativeImportOptions> = {}) {
  const importer = new NativeUsageImporter(store, journalHomes(home, {}));
  return importer.import({ enabled: true, ...options }, new AbortController().signal);
}

async function totals() {
  const { turns, requests, sessions, inputTokens, outputTokens } = (
    await store.summary({ origin: "native", year: 2026 })
  ).totals;
  return { turns, requests, sessions, inputTokens, outputTokens };
}

const usage = (input_tokens: number, output_tokens: number) => ({
  input_tokens,
  output_tokens,
  total_tokens: input_tokens + output_tokens,
});
const session = (payload: object = {}) => ({
  type: "session_meta",
  payload: { id: "a", model_provider: "openai", source: "cli", ...payload },
});
const event = (payload: object) => ({ type: "event_msg", payload });
const count = (input: number, output: number) =>
  event({ type: "token_count", info: { total_token_usage: usage(input, output) } });
const response = (response_id: string, input: number, output: number) => ({
  type: "token_usage_record",
  payload: { response_id, usage: usage(input, output) },
});
const turn = (turn_id: string) => event({ type: "task_complete", turn_id });

test.each([
  ["running totals", [session(), count(10, 1), count(10, 1), count(30, 5), turn("1")], 2, 30, 5],
  [
    "single requests, and no totals beside them",
    [
      session(),
      response("r1", 10, 1),
      count(10, 1),
      response("r2", 20, 4),
      count(30, 5),
      turn("1"),
    ],
    2,
    30,
    5,
  ],
  [
    "a fork, whose totals began elsewhere",
    [session({ forked_from_id: "b" }), response("r3", 5, 2), count(905, 92), turn("1")],
    1,
    5,
    2,
  ],
  [
    "nothing that our own gateway has counted",
    [session({ model_provider: "zundra" }), response("r1", 10, 1), turn("1")],
    0,
    null,
    null,
  ],
])("Codex tells %s", async (_name, lines, requests, inputTokens, outputTokens) => {
  write(".codex/sessions/2026/05/04/rollout-a.jsonl", lines);
  const { rows } = await importAll();
  expect(rows.map(({ status }) => status)).toEqual(["partial", "not-found", "not-found"]);
  const expected = { turns: 1, requests, sessions: 1, inputTokens, outputTokens };
  expect(await totals()).toEqual(expected);
});

const said = (uuid: string, content: unknown = "Hi", more = {}) => ({
  type: "user",
  sessionId: "s",
  uuid,
  message: { content },
  ...more,
});
const answered = (id: string, stop_reason: string | null, model = "claude-sonnet-5-5") => ({
  type: "assistant",
  sessionId: "s",
  message: {
    id,
    role: "assistant",
    model,
    stop_reason,
    usage: {
      input_tokens: 3,
      output_tokens: 7,
      cache_read_input_tokens: 4,
      cache_creation_input_tokens: 0,
    },
  },
});

test("Claude Code's turns and answers count once, also where a fork repeats them", async () => {
  const lines = [
    said("1"),
    answered("m1", null),
    answered("m1", "tool_use"),
    said("2", [{ type: "tool_result" }]),
    answered("m2", null),
    answered("m3", "end_turn", "gemini-4-neon"),
    said("3", "for itself", { isMeta: true }),
    said("4", "A helper is done.", { promptSource: "system" }),
    said("5", "Help me", { isSidechain: true }),
    { ...answered("m4", "end_turn"), isSidechain: true },
  ];
  write(".claude/projects/x/s.jsonl", lines);
  write(
    ".claude/projects/x/t.jsonl",
    lines.map((line) => ({ ...line, sessionId: "t" })),
  );
  await importAll();
  const expected = { turns: 1, requests: 3, sessions: 1, inputTokens: 21, outputTokens: 14 };
  expect(await totals()).toEqual(expected);
});

test("a journal is read on where it ended, in mid-line, too, and once when it is moved", async () => {
  const path = ".codex/sessions/a.jsonl";
  const next = text([response("r2", 20, 4)]);
  const file = write(path, [session(), response("r1", 10, 1)], next.slice(0, 30));
  const long = "x".repeat(2 * 1024 * 1024);
  await importAll();
  expect((await totals()).inputTokens).toBe(10);
  appendFileSync(file, `${next.slice(30)}{"token_count":"${long}"}\n{"token_count\n`);
  const { rows } = await importAll();
  expect(rows[0]?.notes).toContain("unrecognized-or-large-records-skipped");
  expect((await totals()).inputTokens).toBe(30);
  mkdirSync(join(home, ".codex/archived_sessions"));
  renameSync(file, join(home, ".codex/archived_sessions/a.jsonl"));
  await importAll();
  expect(await totals()).toMatchObject({ requests: 2, inputTokens: 30 });
});

test("a journal that is written anew in its place is read anew", async () => {
  const file = write(".codex/sessions/a.jsonl", [session(), response("r1", 10, 1)]);
  await importAll();
  const lines = [session({ id: "b", more: "x".repeat(300) }), response("r2", 20, 4)];
  writeFileSync(file, text(lines));
  await importAll();
  expect(await totals()).toMatchObject({ requests: 2, sessions: 2, inputTokens: 30 });
});

test("a wrong clock makes no years, and a dense journal is read to its end", async () => {
  const many = Array.from({ length: 1200 }, (_, index) => response(`r${index}`, 1, 0));
  const elsewhen = ["1970-01-01T00:00:00Z", "9999-01-01T00:00:00Z"].map((timestamp, index) => ({
    ...response(`wrong-${index}`, 1, 0),
    timestamp,
  }));
  write(".codex/sessions/a.jsonl", [session(), ...elsewhen, ...many]);
  await importAll();
  const { lifetime } = await store.summary({ origin: "native" });
  expect(lifetime).toMatchObject({ requests: 1200, activeDays: 1 });
});

test("what is more than a pass may read comes with the next ones", async () => {
  for (const name of ["a", "b", "c", "d", "e"]) {
    write(`.codex/sessions/${name}.jsonl`, [session({ id: name }), response(name, 1, 1)]);
  }
  const passes = [];
  for (let pass = 0; pass < 4; pass++) {
    const { isCut } = await importAll({ maxFiles: 2, agents: ["codex"] });
    passes.push([isCut, (await totals()).requests]);
  }
  expect(passes).toEqual([
    [true, 2],
    [true, 4],
    [false, 5],
    [true, 5],
  ]);
});

test("nothing is read before the user wants it", async () => {
  write(".codex/sessions/a.jsonl", [session(), response("r", 1, 1)]);
  const { rows } = await importAll({ enabled: false });
  expect(new Set(rows.map(({ status }) => status))).toEqual(new Set(["disabled"]));
  expect((await totals()).requests).toBe(0);
});
