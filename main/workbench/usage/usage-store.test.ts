import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DamagedFileError } from "@zundra/system/damaged-file";
import type { UsageSummaryOptions } from "@zundra/protocol/records/usage";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ManualClock } from "../../../tests/doubles/manual-clock.ts";
import type { UsageRecordInput } from "./usage-event.ts";
import { UsageRecorder } from "./usage-recorder.ts";
import { UsageStore } from "./usage-store.ts";

let root: string;
let clock: ManualClock;
const onProblem = vi.fn<(error: unknown) => void>();
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "usage-"));
  clock = new ManualClock("2025-04-02T12:00:00Z");
  onProblem.mockReset();
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const open = () => new UsageStore(root, { clock, onProblem });
const path = (name: string) => join(root, "usage", name);

const use = (changes: Partial<UsageRecordInput> = {}): UsageRecordInput => ({
  sourceId: "turn-1",
  sessionId: "chat",
  origin: "workspace",
  agent: "codex",
  kind: "turn",
  status: "completed",
  occurredAt: "2025-04-02T10:00:00Z",
  ...changes,
});

test("a source that comes again is one event with its first time and its largest counters", async () => {
  const store = open();
  await store.record(use({ tokens: { input: 10, output: 5 } }));
  const later = { occurredAt: "2025-05-01T00:00:00Z", status: "interrupted" };
  await store.record(use({ ...later, tokens: { input: 8, output: 7 } }));
  await store.flush();
  const event = {
    id: "ee44382882f3504f3ecf29070494fbe7c61b9310960c7f268a9cf8b5a3db5f8c",
    status: "cancelled",
    occurredAt: "2025-04-02T10:00:00.000Z",
    tokens: { input: 10, output: 7, total: 15 },
  };
  expect(await open().get(use())).toMatchObject(event);
  expect(readdirSync(join(root, "usage"))).toEqual(["2025-04.json", "state.json"]);
  expect(statSync(path("2025-04.json")).mode & 0o777).toBe(0o600);
});

test("what is recorded in the last moment is on the disk, too", async () => {
  const store = open();
  void store.record(use());
  void new UsageRecorder(store).recordTurn(use({ sourceId: "turn-2" }));
  await store.flush();
  expect((await open().summary()).lifetime.turns).toBe(2);
});

test("a month is found again whole, and its last events in the next one, too", async () => {
  const uses = Array.from({ length: 1000 }, (_, index) =>
    use({ sourceId: `turn-${index}`, occurredAt: "2025-03-31T23:59:00Z" }),
  );
  const store = open();
  await store.batch(() => Promise.all(uses.map((each) => store.record(each))));
  const reopened = open();
  await reopened.record(use({ sourceId: "turn-999", occurredAt: "2025-04-01T00:03:00Z" }));
  expect((await reopened.summary()).lifetime.turns).toBe(1000);
});

test("what we don't know of a use is left out, and no id, text or secret is kept", async () => {
  const event = await open().record(
    use({
      provider: "acme",
      transport: "pigeon",
      model: "a model",
      surface: `sk-${"x".repeat(20)}`,
      startedAt: "2025-04-03T00:00:00Z",
      sessionKey: "A".repeat(64),
      prompt: "secret",
    } as Partial<UsageRecordInput>),
  );
  expect(event).toEqual({
    id: event.id,
    session: expect.stringMatching(/^[0-9a-f]{64}$/),
    origin: "workspace",
    agent: "codex",
    provider: "unknown",
    billing: "unknown",
    kind: "turn",
    occurredAt: "2025-04-02T10:00:00.000Z",
    status: "completed",
    tokenScope: "unknown",
    accounting: "include",
  });
});

test.each([
  [{ occurredAt: "soon" }, "This usage record is incomplete."],
  [{ occurredAt: "+012025-04-02T10:00:00Z" }, "This usage record is incomplete."],
  [{ sourceId: "x".repeat(4097) }, "This usage record is incomplete."],
  [{ agent: "acme" }, "This usage record is incomplete."],
  [{ status: "running" }, "This usage outcome is unavailable."],
])("refuses a use with %j", async (changes, message) => {
  await expect(open().record(use(changes))).rejects.toThrow(message);
});

test("turns of a thread share its running total", async () => {
  const store = open();
  const recorder = new UsageRecorder(store);
  const turns = [100, 250, 40, 90].map((inputTokens, index) => ({
    ...use({ sourceId: `turn-${index}`, occurredAt: `2025-04-02T10:0${index}:00Z` }),
    usage: { total: { inputTokens }, last: {} },
    firstInSession: index === 0,
  }));
  const inputs = async () => {
    const events = await Promise.all(turns.map((turn) => recorder.recordTurn(turn)));
    return events.map(({ tokens }) => tokens?.input);
  };
  expect(await inputs()).toEqual([100, 150, undefined, 50]);
  // Turns are recorded again whenever their chat changes.
  expect(await inputs()).toEqual([100, 150, undefined, 50]);
  const silent = { ...use({ sourceId: "silent" }), usageBasis: "thread-total", usage: {} };
  expect(await recorder.recordTurn(silent)).not.toHaveProperty("tokens");
  recorder.seedMeter("other", "workspace", { input: 70 }, "2025-04-02T09:00:00Z");
  const seeded = { ...turns[0]!, sourceId: "seeded", meterId: "other", firstInSession: false };
  expect((await recorder.recordTurn(seeded)).tokens).toEqual({ input: 30 });
});

test("a summary counts days in the user's time zone", async () => {
  const store = open();
  const tokens = { input: 1, output: 1 };
  const times = ["2025-03-30T10:00:00Z", "2025-03-31T23:30:00Z", "2025-04-02T10:00:00Z"];
  for (const [index, occurredAt] of times.entries()) {
    await store.record(use({ sourceId: `turn-${index}`, occurredAt, tokens }));
  }
  const request = { kind: "request", agent: "claude", provider: "anthropic" } as const;
  for (let index = 0; index < 6; index++) {
    const sourceId = `request-${index}`;
    await store.record(use({ ...request, sourceId, occurredAt: "2025-03-30T11:00:00Z" }));
  }
  await store.record(use({ sourceId: "counted", accounting: "activity", tokens }));

  const summary = await store.summary({ timeZone: "Africa/Lagos" });
  const { calendar, totals, byAgent, byProvider } = summary;
  const busy = calendar.filter(({ level }) => level > 0);
  expect(busy.map(({ date, level }) => [date, level])).toEqual([
    ["2025-03-30", 1],
    ["2025-04-01", 1],
    ["2025-04-02", 1],
  ]);
  expect(calendar).toHaveLength(365);
  expect(summary).toMatchObject({
    currentStreak: 2,
    longestStreak: 2,
    peakDay: { date: "2025-03-30" },
    availableYears: [2025],
    lifetime: totals,
  });
  expect(totals).toMatchObject({ turns: 4, requests: 6, activeDays: 3, totalTokens: 6 });
  expect(totals).toMatchObject({ tokenEvents: 3, unknownTokenEvents: 6, tokensComplete: false });
  expect(byAgent.map(({ turns, requests }) => turns + requests)).toEqual([0, 4, 6, 0]);
  expect(byProvider.map(({ turns, requests }) => turns + requests)).toEqual([0, 0, 6, 4]);
  const claude = await store.summary({ timeZone: "UTC", agent: "claude", to: "2025-03-30" });
  expect(claude.calendar.at(-1)).toMatchObject({ date: "2025-03-30", requests: 6, level: 3 });
  expect(claude).toMatchObject({ currentStreak: 0, peakDay: null });
});

test("a sum that no number can hold is unknown, the others stay", async () => {
  const store = open();
  const input = Number.MAX_SAFE_INTEGER;
  await store.record(use({ tokens: { input, output: 1, total: 1 } }));
  await store.record(use({ sourceId: "turn-2", tokens: { input, output: 1, total: 1 } }));
  await store.record(use({ sourceId: "turn-3", tokens: { input: 1, output: 1, total: 1 } }));
  const { totals } = await store.summary();
  expect(totals).toMatchObject({ inputTokens: null, outputTokens: 3, tokensComplete: false });
});

test.each([
  [{ year: 1999 }, "Choose a valid year."],
  [{ from: "2023-02-29" }, "Choose a valid date range."],
  [{ from: "2025-02-01", to: "2025-01-01" }, "Choose a valid date range."],
  [{ from: "2015-01-01", to: "2025-01-08" }, "Choose a date range of ten years or less."],
] satisfies [UsageSummaryOptions, string][])("no summary for %j", async (options, message) => {
  await expect(open().summary(options)).rejects.toThrow(message);
  const { calendar } = await open().summary({ from: "2015-01-01", to: "2025-01-07" });
  expect(calendar).toHaveLength(3660);
});

test.each([
  ["a cut file", '{"format":1,"eve'],
  ["a newer format", '{"format":2,"events":{}}'],
  ["somebody else's entry", '{"format":1,"events":{"a":{}}}'],
  ["a link", undefined],
])("%s is kept aside, and its month begins anew", async (_name, text) => {
  const month = path("2024-01.json");
  await open().summary();
  if (text === undefined) symlinkSync("elsewhere", month);
  else writeFileSync(month, text);
  const store = open();
  await store.record(use({ sourceId: "old", occurredAt: "2024-01-01T00:00:00Z" }));
  await store.flush();
  expect((await open().summary()).lifetime.turns).toBe(1);
  const [[problem]] = onProblem.mock.calls as [[DamagedFileError]];
  const kept = text === undefined ? readlinkSync : (file: string) => readFileSync(file, "utf8");
  expect(kept(problem.keptAs)).toBe(text ?? "elsewhere");
});

test("a file that is damaged or vanishes while the program runs comes back whole", async () => {
  const store = open();
  await store.record(use());
  await store.flush();
  rmSync(join(root, "usage"), { recursive: true });
  await store.record(use({ sourceId: "turn-2", occurredAt: "2025-03-01T00:00:00Z" }));
  await store.flush();
  expect((await open().summary()).lifetime.turns).toBe(2);

  writeFileSync(path("2025-03.json"), "{}");
  await store.record(use({ sourceId: "turn-3", occurredAt: "2025-03-02T00:00:00Z" }));
  await store.record(use({ sourceId: "turn-4" }));
  store.setCheckpoint("file", 1);
  await store.flush();
  expect(onProblem).toHaveBeenCalledOnce();
  expect((await open().summary()).lifetime.turns).toBe(4);
  expect(open().getCheckpoint("file")).toBe(1);

  rmSync(join(root, "usage"), { recursive: true });
  mkdirSync(join(root, "elsewhere"));
  symlinkSync("elsewhere", join(root, "usage"));
  await expect(store.flush()).rejects.toThrow("Usage storage is unavailable.");
  expect(readdirSync(join(root, "elsewhere"))).toEqual([]);
});

test("what is recorded is saved by itself, also while an earlier save is under way", async () => {
  const store = open();
  await store.record(use());
  await clock.pass(0);
  await store.record(use({ sourceId: "turn-2" }));
  await clock.pass(30_000);
  await vi.waitFor(
    async () => expect(await open().get(use({ sourceId: "turn-2" }))).toBeDefined(),
    20_000,
  );
  expect(clock.pending).toBe(0);
  rmSync(root, { recursive: true });
  writeFileSync(root, "");
  await store.record(use({ sourceId: "turn-3" }));
  await clock.pass(30_000);
  await vi.waitFor(() => expect(onProblem).toHaveBeenCalledOnce(), 20_000);
});

test("an import is saved once, at its end", async () => {
  const store = open();
  await store.batch(async () => {
    await store.batch(async () => store.record(use()));
    store.setCheckpoint("file", { format: 1, offset: 5 });
    store.setCoverage({
      source: "codex-local-history",
      agent: "codex",
      status: "partial",
      notes: ["source-reported-models", "not a code"],
    });
    expect((await store.summary()).totals.turns).toBe(1);
    expect(clock.pending).toBe(0);
  });
  const reopened = open();
  expect(reopened.getCheckpoint("file")).toEqual({ format: 1, offset: 5 });
  expect((await reopened.summary()).coverage).toMatchObject([
    { notes: ["source-reported-models"] },
  ]);
});

test.each([
  { promptText: 1 },
  { offset: -1 },
  { offset: 0.5 },
  "a sentence",
  Array.from({ length: 257 }, () => 1),
  [[[[[[[[[1]]]]]]]]],
])("progress is kept as numbers and labels only: %j", (value) => {
  const message = "Usage import progress could not be saved safely.";
  expect(() => open().setCheckpoint("file", value)).toThrow(message);
});
