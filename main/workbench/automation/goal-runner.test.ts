import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DamagedFileError } from "@zundra/system/damaged-file";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { GoalRunner, type GoalRunnerOptions } from "./goal-runner.ts";
import { ManualClock } from "../../../tests/doubles/manual-clock.ts";

let root: string;
let clock: ManualClock;
let isBusy: boolean;
let onProblem: ReturnType<typeof vi.fn<GoalRunnerOptions["onProblem"]>>;
let send: ReturnType<typeof vi.fn<GoalRunnerOptions["sendContinuation"]>>;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "goals-"));
  clock = new ManualClock("2025-03-03T08:00:00Z");
  isBusy = false;
  onProblem = vi.fn<GoalRunnerOptions["onProblem"]>();
  send = vi.fn<GoalRunnerOptions["sendContinuation"]>(async () => undefined);
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const open = () =>
  new GoalRunner({ root, clock, isBusy: () => isBusy, sendContinuation: send, onProblem });
const path = () => join(root, "goals.json");
const shown = () => send.mock.calls.map(([, , displayText]) => displayText);

/** Ends a turn of the chat, and waits for the next one. */
async function endTurn(runner: GoalRunner, mark = "CONTINUE"): Promise<void> {
  const assistantText = `Tests written.\n\n[GOAL_${mark}]`;
  runner.onTurnCompleted({ chatId: "chat", status: "completed", assistantText });
  await clock.pass(350);
}

test("turns follow each other until the agent says that the goal is reached", async () => {
  const runner = open();
  const { wirePrompt } = runner.begin("chat", { objective: " Ship it ", criteria: "All green" });
  expect(wirePrompt).toMatch(/Ship it[^]*All green[^]*turn 1 of at most 8/);
  await endTurn(runner);
  await endTurn(runner);
  await endTurn(runner, "COMPLETE");
  expect(shown()).toEqual([
    "Goal iteration 2/8: continue toward objective",
    "Goal iteration 3/8: continue toward objective",
  ]);
  expect(runner.get("chat")).toMatchObject({
    status: "completed",
    iteration: 3,
    lastSummary: "Tests written.",
    completedAt: "2025-03-03T08:00:00.700Z",
  });
});

test.each([
  [8, "Goal iteration 9/12: continue toward objective", 12],
  [25, "Goal iteration 26/25: continue toward objective", 25],
])("a goal that used up its %d turns gets more when it is resumed", async (limit, text, budget) => {
  const goal = { chatId: "chat", objective: "o", iteration: limit, maxIterations: limit };
  writeFileSync(path(), JSON.stringify({ version: 1, goals: [{ ...goal, status: "running" }] }));
  const runner = open();
  await clock.pass(1000);
  expect(runner.get("chat")?.status).toBe("paused");
  runner.resume("chat");
  await clock.pass(349);
  expect(send).not.toHaveBeenCalled();
  await clock.pass(1);
  expect(shown()).toEqual([text]);
  expect(runner.get("chat")?.maxIterations).toBe(budget);
  await endTurn(runner);
  expect(runner.get("chat")).toMatchObject(
    limit === 25
      ? { status: "paused", lastSummary: "Reached 25 iterations. Resume to continue." }
      : { status: "running", iteration: 10 },
  );
});

test("a goal pauses when it has used up its turns", async () => {
  const runner = open();
  runner.begin("chat", { objective: "o", maxIterations: 2 });
  await endTurn(runner);
  await endTurn(runner);
  expect(shown()).toEqual(["Goal iteration 2/2: continue toward objective"]);
  expect(runner.get("chat")?.status).toBe("paused");
});

test.each([
  [undefined, 8],
  [0.6, 8],
  [1.4, 1],
  [2.5, 3],
  ["12", 12],
  [40, 25],
])("asked for %j turns, a goal gets %d", (maxIterations, expected) => {
  const { goal } = open().begin("chat", { objective: "o", maxIterations } as never);
  expect(goal.maxIterations).toBe(expected);
});

test("nothing is sent into a busy chat, nor after a pause, an end or a shut-down", async () => {
  const runner = open();
  runner.begin("chat", { objective: "o" });
  isBusy = true;
  await endTurn(runner);
  isBusy = false;
  const ends = [
    () => runner.pause("chat"),
    () => runner.stop("chat"),
    () => runner.dismiss("chat"),
    () => runner.suspend(),
  ];
  for (const end of ends) {
    runner.begin("chat", { objective: "o" });
    runner.onTurnCompleted({ chatId: "chat", status: "completed", assistantText: "" });
    end();
    await clock.pass(1000);
  }
  expect(send).not.toHaveBeenCalled();
  expect(runner.get("chat")).toMatchObject({ status: "paused" });
  runner.resume("chat");
  await clock.pass(350);
  expect(send).toHaveBeenCalledOnce();
});

test("a turn that fell due in a busy chat comes when the chat is free", async () => {
  const runner = open();
  runner.begin("chat", { objective: "o" });
  isBusy = true;
  await endTurn(runner);
  runner.onChatIdle("chat");
  await clock.pass(1000);
  expect(send).not.toHaveBeenCalled();
  isBusy = false;
  runner.onChatIdle("chat");
  await clock.pass(350);
  expect(send).toHaveBeenCalledOnce();
});

test("a turn that was stopped or failed ends the work, and a late failure spares a newer goal", async () => {
  const runner = open();
  const end = (status: "interrupted" | "failed", error?: string) => {
    runner.begin("chat", { objective: "o" });
    runner.onTurnCompleted({ chatId: "chat", status, assistantText: "", error });
    return runner.get("chat");
  };
  expect(end("interrupted")).toMatchObject({ status: "paused" });
  expect(end("failed", "No quota.")).toMatchObject({ status: "failed", lastError: "No quota." });

  const failures: ((error: Error) => void)[] = [];
  send.mockImplementation(() => new Promise((_resolve, reject) => failures.push(reject)));
  runner.resume("chat");
  await clock.pass(350);
  runner.begin("chat", { objective: "newer" });
  failures[0]!(new Error("Late."));
  await clock.pass(0);
  expect(runner.get("chat")).toMatchObject({ objective: "newer", status: "running" });
  await endTurn(runner);
  failures[1]!(new Error("No engine."));
  await clock.pass(0);
  expect(runner.get("chat")).toMatchObject({ status: "failed", lastError: "No engine." });
});

test("goals that can't be read are kept aside, and new ones are written", () => {
  const damaged = '{"version":1,"goals":[';
  writeFileSync(path(), damaged);
  const runner = open();
  expect(runner.list()).toEqual([]);
  const [[problem]] = onProblem.mock.calls as [[DamagedFileError]];
  expect(readFileSync(problem.keptAs, "utf8")).toBe(damaged);
  runner.begin("chat", { objective: "o" });
  expect(open().list()).toMatchObject([{ objective: "o" }]);
});
