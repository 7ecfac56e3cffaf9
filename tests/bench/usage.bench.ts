import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { journalHomes } from "../../main/workbench/usage/journals/journal-homes.ts";
import { NativeUsageImporter } from "../../main/workbench/usage/journals/native-usage-importer.ts";
import type { UsageRecordInput } from "../../main/workbench/usage/usage-event.ts";
import { UsageStore } from "../../main/workbench/usage/usage-store.ts";
import { type Benchmark, inTurns, medianTime, watchPauses } from "./benchmark.ts";

const home = mkdtempSync(join(tmpdir(), "usage-bench-"));
process.once("exit", () => rmSync(home, { recursive: true, force: true }));

const onProblem = (error: unknown) => {
  throw error;
};
const openStore = (name: string) => new UsageStore(join(home, name), { onProblem });

const journals = 2500;
const requests = 40;
const days = 360;
const timeOf = (day: number, minute: number) =>
  new Date(Date.UTC(2026, 0, 1 + (day % days), 8, minute)).toISOString();

/** What an agent has read and written, between its requests: 2 GB in all. */
const output = "A line of output that nobody counts.\\n".repeat(540);

function codexJournal(index: number): string {
  const line = (minute: number, type: string, payload: object) =>
    JSON.stringify({ timestamp: timeOf(index, minute), type, payload });
  const usage = { input_tokens: 900, output_tokens: 100, total_tokens: 1000 };
  return [
    line(0, "session_meta", { id: `session-${index}`, model_provider: "openai" }),
    ...Array.from({ length: requests }, (_, request) => [
      line(request, "response_item", { output }),
      line(request, "token_usage_record", { response_id: `r-${index}-${request}`, usage }),
    ]).flat(),
    "",
  ].join("\n");
}

function claudeJournal(index: number): string {
  const line = (minute: number, type: string, message: object) =>
    JSON.stringify({
      timestamp: timeOf(index, minute),
      type,
      sessionId: `session-${index}`,
      uuid: `u-${index}-${minute}`,
      message,
    });
  const usage = { input_tokens: 900, output_tokens: 100 };
  const answer = { role: "assistant", model: "claude-sonnet-5-5", stop_reason: "tool_use", usage };
  return [
    ...Array.from({ length: requests }, (_, request) => [
      line(request, "user", { content: [{ type: "tool_result", content: output }] }),
      line(request, "assistant", { id: `m-${index}-${request}`, ...answer }),
    ]).flat(),
    "",
  ].join("\n");
}

function writeJournals(): void {
  for (const folder of [".codex/sessions", ".claude/projects"]) {
    mkdirSync(join(home, folder), { recursive: true });
  }
  for (let index = 0; index < journals; index += 2) {
    writeFileSync(join(home, `.codex/sessions/${index}.jsonl`), codexJournal(index));
    writeFileSync(join(home, `.claude/projects/${index}.jsonl`), claudeJournal(index + 1));
  }
}

/** Reads all journals for the first time, and gives the longest pause of everything else. */
async function importPause(): Promise<number> {
  writeJournals();
  const store = openStore("imported");
  const importer = new NativeUsageImporter(store, journalHomes(home, {}));
  const { signal } = new AbortController();
  const longestPause = watchPauses();
  let isCut = true;
  const options = { enabled: true, maxFiles: 10_000 };
  while (isCut) ({ isCut } = await importer.import(options, signal));
  // From now on, a pass finds nothing new.
  await importer.import(options, signal);
  const pause = longestPause();
  const { totals } = await store.summary({ year: 2026, origin: "native" });
  if (totals.requests !== journals * requests) throw new Error("Not every request was counted.");
  return pause;
}

const use = (index: number): UsageRecordInput => ({
  sourceId: `request-${index}`,
  sessionId: `session-${index % 2000}`,
  origin: "workspace",
  agent: index % 2 ? "codex" : "claude",
  kind: "request",
  status: "completed",
  occurredAt: timeOf(index, index % 60),
  tokens: { input: 900, output: 100 },
});

async function writeEvents(): Promise<void> {
  const store = openStore("full");
  await store.batch(async () => {
    for (let index = 0; index < 100_000; index += 1) await store.record(use(index));
  });
}

function parseFiles(): unknown[] {
  const folder = join(home, "full/usage");
  return readdirSync(folder).map((name) => JSON.parse(readFileSync(join(folder, name), "utf8")));
}

const year = { year: 2026, origin: "all" } as const;

export default [
  {
    what: "import 2,500 journals of 2 GB: longest pause",
    against: "one frame, 16 ms",
    aim: 1,
    measure: async () => ({ ours: await importPause(), theirs: 16 }),
  },
  {
    what: "a year of 100,000 uses, at first",
    // Which takes a quarter of a second where nothing else runs: the page has one.
    against: "parsing the same files",
    aim: 3,
    async measure() {
      await writeEvents();
      return inTurns(
        5,
        () => medianTime(1, () => openStore("full").summary(year)),
        () => medianTime(1, parseFiles),
      );
    },
  },
  {
    what: "a year of 100,000 uses, after one more",
    against: "150 ms",
    aim: 1,
    async measure() {
      const store = openStore("full");
      await store.summary(year);
      let next = 100_000;
      const addUp = async () => {
        await store.record(use((next += 1)));
        await store.summary(year);
      };
      return { ours: await medianTime(9, addUp), theirs: 150 };
    },
  },
] satisfies Benchmark[];
