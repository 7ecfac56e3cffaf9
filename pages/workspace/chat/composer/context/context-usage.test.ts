import { beforeAll, expect, test, vi } from "vitest";
import { snapshotWith } from "../../../../../tests/composer/snapshot.ts";
import { contextUsageOf } from "./context-usage.ts";

beforeAll(() => void vi.stubGlobal("document", { documentElement: { dataset: {} } }));

const gemini = "gemini-4-hydrogen";
const usage = (...turns: object[]) => ({ turns: turns.map((turn) => ({ items: [], ...turn })) });
const compaction = (status: string) => ({ items: [{ type: "contextCompaction", status }] });
const half = { contextUsage: { used: 524_288, size: 1_048_576 } };
const known = (percent: number, total: number) => ({ state: "known", percent, total });

test.each<[string, object, object]>([
  ["half of a window", usage(half), known(50, 1_048_576)],
  ["the last that was told", usage(half, {}), known(50, 1_048_576)],
  ["nothing told", usage({}), { state: "unknown" }],
  ["a running compaction", usage(half, compaction("inProgress")), { state: "compacting" }],
  ["a failed compaction", usage(half, compaction("failed")), known(50, 1_048_576)],
  [
    "a little of Claude's window",
    { model: "claude-5", ...usage({ usage: { last: { inputTokens: 100, outputTokens: 50 } } }) },
    known(1, 200_000),
  ],
  [
    "another model's window",
    { model: "claude-5", ...usage({ ...half, model: gemini }) },
    known(100, 200_000),
  ],
  [
    "all calls together",
    usage({ model: gemini, usage: { reported: { totalTokens: 9e9 }, modelContextWindow: 1000 } }),
    known(100, 1000),
  ],
])("%s", (_what, chat, expected) => {
  expect(contextUsageOf(snapshotWith({ chat }))).toMatchObject(expected);
});

test("a Codex chat whose window nobody knows has no share of it", () => {
  const chat = { model: "gpt-9", ...usage({ usage: { last: { totalTokens: 5 } } }) };
  expect(contextUsageOf(snapshotWith({ agent: "codex", chat }))).toEqual({ state: "unknown" });
});
