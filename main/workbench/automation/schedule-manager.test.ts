import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DamagedFileError } from "@zundra/system/damaged-file";
import type { ScheduledTask } from "@zundra/protocol/records/schedules";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ManualClock, settled } from "../../../tests/doubles/manual-clock.ts";
import type { ScheduleTaskInput } from "./schedule-edits.ts";
import { ScheduleManager, type ScheduleManagerOptions } from "./schedule-manager.ts";

const second = 1000;
const minute = 60 * second;
const hour = 60 * minute;

let root: string;
let clock: ManualClock;
let onProblem: ReturnType<typeof vi.fn<ScheduleManagerOptions["onProblem"]>>;
let dispatch: ReturnType<typeof vi.fn<ScheduleManagerOptions["dispatch"]>>;
const managers: ScheduleManager[] = [];

beforeEach(() => {
  vi.stubEnv("TZ", "Europe/Berlin");
  root = mkdtempSync(join(tmpdir(), "schedules-"));
  clock = new ManualClock("2025-03-03T08:00:00Z");
  onProblem = vi.fn<ScheduleManagerOptions["onProblem"]>();
  dispatch = vi.fn<ScheduleManagerOptions["dispatch"]>(async () => "dispatched");
});
afterEach(() => {
  for (const manager of managers.splice(0)) manager.stop();
  if (clock.pending > 0) throw new Error("A stopped manager left a timer.");
  rmSync(root, { recursive: true, force: true });
  vi.unstubAllEnvs();
});

function open(): ScheduleManager {
  const manager = new ScheduleManager({ root, dispatch, onProblem, clock });
  managers.push(manager);
  return manager;
}

/** Ends the program, with or without a word to its services, and starts it again at `time`. */
function reopen(time: string): ScheduleManager {
  for (const manager of managers.splice(0)) manager.stop();
  clock.set(time);
  return open();
}

const path = () => join(root, "schedules.json");

const input = (trigger: Partial<ScheduleTaskInput>): ScheduleTaskInput => ({
  chatId: "chat",
  prompt: "Check the tests",
  kind: "once",
  scheduleText: "",
  cwd: "/work",
  agent: "zundra",
  model: "",
  effort: "medium",
  permission: "ask",
  ...trigger,
});

/** Ends the run that a task's prompt went out for. */
function complete(manager: ScheduleManager, { id, runs }: ScheduledTask): void {
  manager.completeRun(id, runs!.at(-1)!.id, "turn", "completed");
}

test("a recurring task waits for its last run, and its next time counts from the tick that ran it", async () => {
  const manager = open();
  const { id } = manager.create(input({ kind: "interval", intervalMs: 30 * minute }));
  await clock.pass(3 * hour + second);
  expect(dispatch).toHaveBeenCalledOnce();
  complete(manager, manager.get(id)!);
  await clock.pass(5 * second);
  expect(dispatch).toHaveBeenCalledTimes(2);
  expect(manager.get(id)).toMatchObject({
    nextRunAt: new Date(clock.now() - second + 30 * minute).toISOString(),
    runCount: 2,
    lastStatus: "dispatched",
    runs: [{ status: "completed", turnId: "turn" }, { status: "running" }],
  });
});

test("a recurring task goes on although the end of its last run couldn't be saved", async () => {
  const manager = open();
  const { id } = manager.create(input({ kind: "interval", intervalMs: minute }));
  await clock.pass(minute);
  const saved = readFileSync(path(), "utf8");
  writeFileSync(path(), "");
  expect(() => complete(manager, manager.get(id)!)).toThrow("changed in another window");
  writeFileSync(path(), saved);
  await clock.pass(minute);
  expect(dispatch).toHaveBeenCalledTimes(2);
});

test("tasks that are due together run one after the other", async () => {
  const manager = open();
  const handOver: (() => void)[] = [];
  dispatch.mockImplementation(
    () => new Promise((resolve) => handOver.push(() => resolve("queued"))),
  );
  const first = manager.create(input({}));
  const second = manager.create(input({}));
  await clock.pass(minute);
  expect(dispatch.mock.calls.map(([task]) => task.id)).toEqual([first.id]);
  handOver[0]!();
  await settled();
  expect(dispatch.mock.calls.map(([task]) => task.id)).toEqual([first.id, second.id]);
  expect(manager.get(first.id)).toMatchObject({
    enabled: false,
    nextRunAt: null,
    lastStatus: "queued",
  });
});

test("a run goes out once, though the program ends or the disk fails right after it", async () => {
  const manager = open();
  const { id } = manager.create(input({}));
  dispatch.mockImplementation(async () => {
    writeFileSync(path(), `${readFileSync(path(), "utf8")} `);
    throw new Error("No answer.");
  });
  const problem = vi.fn<(message: string) => void>();
  manager.on("problem", problem);
  await clock.pass(2 * minute);
  expect(problem).toHaveBeenCalledWith(
    "Scheduled tasks could not be saved. Check local storage before retrying.",
  );

  const reopened = reopen("2025-03-03T09:00:00Z");
  await clock.pass(minute);
  expect(dispatch).toHaveBeenCalledOnce();
  expect(reopened.get(id)).toMatchObject({
    enabled: false,
    lastStatus: "interrupted",
    runs: [{ status: "interrupted", error: expect.stringContaining("Zundra closed") }],
  });
});

test("what fell due while the program was closed is skipped, not made up for", async () => {
  const manager = open();
  const once = manager.create(input({ runAt: "2025-03-03T10:00:00Z" }));
  const daily = manager.create(input({ kind: "cron", cronExpression: "0 9 * * *" }));
  const often = manager.create(input({ kind: "interval", intervalMs: hour }));
  const reopened = reopen("2025-03-05T12:00:00Z");
  await clock.pass(minute);
  expect(dispatch).not.toHaveBeenCalled();
  expect([once, daily, often].map(({ id }) => reopened.get(id))).toMatchObject([
    { enabled: false, nextRunAt: null, lastStatus: "missed", runs: [] },
    { enabled: true, nextRunAt: "2025-03-06T08:00:00.000Z", lastStatus: "missed", runs: [] },
    { nextRunAt: "2025-03-05T13:00:00.000Z", runs: [] },
  ]);
});

test.each([
  ["in the hour that the clock shows twice", "2025-10-25T23:50:00Z", "30 2 * * *", undefined, 1],
  ["after a step back", "2025-03-03T07:59:00Z", "0 9 * * *", "2025-03-03T07:59:00Z", 1],
  ["by a clock a year ahead", "2026-03-03T07:59:00Z", "0 9 * * *", "2025-03-03T07:59:00Z", 2],
])("a cron task runs once for each time, %s", async (_name, start, expression, setTo, runs) => {
  clock.set(start);
  const manager = open();
  manager.on("changed", ([task]) => {
    if (task?.lastStatus === "dispatched") complete(manager, task);
  });
  manager.create(input({ kind: "cron", cronExpression: expression }));
  await clock.pass(2 * minute);
  if (setTo) clock.set(setTo);
  await clock.pass(2 * hour);
  expect(dispatch).toHaveBeenCalledTimes(runs);
});

test.each([
  ["while the program is open", "13:00:00", () => undefined],
  ["just before the hour", "13:59:45", () => undefined],
  ["while it is closed", "13:00:00", () => void reopen("2025-03-03T13:00:00Z")],
])("a daily task keeps its hour in another time zone, reached %s", async (_name, at, travel) => {
  clock.set("2025-03-03T08:00:30Z");
  const manager = open();
  manager.create(input({ kind: "cron", cronExpression: "0 9 * * *" }));
  await clock.pass(Date.parse(`2025-03-03T${at}Z`) - clock.now());
  vi.stubEnv("TZ", "America/New_York");
  travel();
  await clock.pass(26 * hour);
  expect(dispatch.mock.calls.map(([task]) => task.lastRunAt?.slice(0, 16))).toEqual([
    "2025-03-04T14:00",
  ]);
});

test("an hourly task doesn't run again after the clock was set back on a journey", async () => {
  clock.set("2025-03-03T14:14:00Z");
  const manager = open();
  manager.on("changed", ([task]) => {
    if (task?.lastStatus === "dispatched") complete(manager, task);
  });
  manager.create(input({ kind: "cron", cronExpression: "15 * * * *" }));
  await clock.pass(2 * minute);
  clock.set("2025-03-03T13:50:00Z");
  await clock.pass(5 * second);
  vi.stubEnv("TZ", "America/New_York");
  await clock.pass(hour);
  expect(dispatch).toHaveBeenCalledOnce();
});

test("a task run by hand keeps its schedule, but a single run is then used up", async () => {
  const manager = open();
  const once = manager.create(input({ runAt: "2025-03-04T08:00:00Z" }));
  const { id } = manager.create(input({ kind: "interval", intervalMs: hour }));
  manager.setEnabled(id, false);
  expect(await manager.runNow(once.id)).toMatchObject({ enabled: false, nextRunAt: null });
  expect(await manager.runNow(id)).toMatchObject({ enabled: false, runCount: 1 });
  expect(await manager.runNow(id)).toMatchObject({ runCount: 1 });
  for (let run = 2; run <= 13; run++) {
    complete(manager, manager.get(id)!);
    await manager.runNow(id);
  }
  expect(manager.get(id)).toMatchObject({ runCount: 13, runs: { length: 12 } });
  expect(manager.setEnabled(id, true).nextRunAt).toBe("2025-03-03T09:00:00.000Z");
});

test("a single run that was missed comes after all once it has another time", () => {
  const { id } = open().create(input({ runAt: "2025-03-03T10:00:00Z" }));
  const manager = reopen("2025-03-05T12:00:00Z");
  expect(manager.update(id, { title: "Later" })).toMatchObject({ enabled: false });
  expect(manager.update(id, { runAt: "2025-03-06T10:00:00Z" })).toMatchObject({
    enabled: true,
    nextRunAt: "2025-03-06T10:00:00.000Z",
    lastStatus: undefined,
  });
  manager.setEnabled(id, false);
  expect(manager.update(id, { delayMinutes: 5 })).toMatchObject({ enabled: false });
});

test("an edit changes what it names, and a title of the user's own stays", () => {
  const manager = open();
  const { id } = manager.create(input({ requestFingerprint: "f", title: " Tests  first " }));
  expect(manager.update(id, { prompt: "Run them", intervalMinutes: 30 })).toMatchObject({
    title: "Tests first",
    prompt: "Run them",
    kind: "interval",
    scheduleText: "Every 30m",
    intervalMs: 30 * minute,
    runAt: undefined,
    requestFingerprint: undefined,
    nextRunAt: "2025-03-03T08:30:00.000Z",
  });
  expect(manager.update(id, { title: " ", enabled: false })).toMatchObject({
    title: "Run them",
    nextRunAt: null,
  });
  expect(manager.update(id, { userRequest: "All of them" }).title).toBe("All of them");
  const before = manager.get(id);
  expect(() => manager.update(id, { prompt: "Other", kind: "weekly", daysOfWeek: [] })).toThrow(
    "Choose at least one day of the week.",
  );
  expect(manager.get(id)).toEqual(before);
});

test("a task whose prompt is being prepared doesn't run until that has ended", async () => {
  const manager = open();
  const [ready, stopped, closed] = ["a", "b", "c"].map((prompt) =>
    manager.create(input({ prompt, preparingPrompt: true })),
  );
  await clock.pass(2 * minute);
  await expect(manager.runNow(ready!.id)).rejects.toThrow("still preparing");
  expect(dispatch).not.toHaveBeenCalled();
  manager.finishPreparation(ready!.id, "Prepared", { source: "model" });
  manager.interruptPreparation(stopped!.id);
  await clock.pass(5 * second);
  expect(dispatch.mock.calls.map(([task]) => task.prompt)).toEqual(["Prepared"]);
  const paused = { enabled: false, nextRunAt: null, lastStatus: "interrupted" };
  expect(manager.get(stopped!.id)).toMatchObject(paused);
  expect(reopen("2025-03-03T09:00:00Z").get(closed!.id)).toMatchObject({ ...paused, prompt: "c" });
});

test("a submission that comes again gets the task it made, or hears that it was removed", () => {
  const manager = open();
  const task = manager.create(input({ submissionKey: "key" }));
  expect(manager.submission("chat", "key")?.id).toBe(task.id);
  expect(manager.submission("other", "key")).toBeUndefined();
  expect(manager.acceptDuplicate(task, "second")).toEqual({ ...task, alreadyScheduled: true });
  manager.deleteForChat("chat");
  expect(() => manager.submission("chat", "key")).toThrow("This submitted schedule was removed.");
  expect(() => manager.acceptDuplicate(task)).toThrow("This submitted schedule was removed.");
});

test("the oldest of 2048 submissions is forgotten for a new one", () => {
  const submissionReceipts = Array.from({ length: 2048 }, (_, index) => [`chat:${index}`, "gone"]);
  writeFileSync(path(), JSON.stringify({ version: 1, tasks: [], submissionReceipts }));
  const manager = open();
  manager.create(input({ submissionKey: "new" }));
  expect(manager.submission("chat", "0")).toBeUndefined();
  expect(() => manager.submission("chat", "1")).toThrow("This submitted schedule was removed.");
});

test.each([
  [{ kind: "interval", intervalMs: 9999 }, "Recurring interval must be at least 10 seconds."],
  [{ kind: "interval", intervalMs: 9e15 }, "Invalid run time."],
  [{ kind: "cron", cronExpression: "0 0 31 2 *" }, "Invalid 5-field cron expression."],
  [{ kind: "cron" }, "Cron schedule requires a 5-field cron expression."],
  [{ runAt: "soon" }, "Invalid run time."],
  [{ prompt: " \n" }, "Provide a prompt for the scheduled task."],
] as const)("refuses %j", (trigger, message) => {
  const manager = open();
  expect(() => manager.create(input(trigger))).toThrow(message);
  expect(manager.list()).toEqual([]);
  expect(manager.create(input({ kind: "interval", intervalMs: 10_000 })).kind).toBe("interval");
});

test("a line of text makes a task", () => {
  const manager = open();
  const { prompt: _, kind: _kind, scheduleText: _text, ...fields } = input({});
  const task = manager.createFromText("in 15m check tests", fields);
  expect(task).toMatchObject({ prompt: "check tests", nextRunAt: "2025-03-03T08:15:00.000Z" });
  expect(() => manager.createFromText("check tests", fields)).toThrow("[zundra:schedule-parse]");
});

test.each(["{", '{"version":2,"tasks":[]}', '{"version":1,"tasks":[{"id":"a"}]}'])(
  "a file that can't be read is kept aside, and the list begins empty: %s",
  (text) => {
    writeFileSync(path(), text);
    expect(open().list()).toEqual([]);
    const [[problem]] = onProblem.mock.calls as [[DamagedFileError]];
    expect(readFileSync(problem.keptAs, "utf8")).toBe(text);
    open().create(input({}));
    expect(open().list()).toHaveLength(1);
  },
);

test("records from elsewhere are completed, and what we don't know of them stays", () => {
  const task = {
    id: "a",
    chatId: "chat",
    prompt: "p".repeat(100),
    effort: 5,
    enabled: "no",
    runCount: -3,
    lastStatus: 7,
    nextRunAt: "2025-03-04T09:00:00+01:00",
    runs: [{ id: "r", startedAt: "t", status: "done" }, null],
    colour: "red",
  };
  writeFileSync(path(), JSON.stringify({ version: 1, tasks: [task], theme: "dark" }));
  const manager = open();
  const expected = {
    id: "a",
    chatId: "chat",
    prompt: task.prompt,
    title: "p".repeat(48),
    cwd: "",
    agent: "zundra",
    model: "",
    effort: "medium",
    permission: "ask",
    kind: "once",
    scheduleText: "Scheduled",
    enabled: true,
    runCount: 0,
    nextRunAt: "2025-03-04T08:00:00.000Z",
    runs: [],
    colour: "red",
    createdAt: "2025-03-03T08:00:00.000Z",
  };
  expect(manager.list()).toEqual([expected]);
  manager.create(input({}));
  expect(JSON.parse(readFileSync(path(), "utf8"))).toMatchObject({
    theme: "dark",
    tasks: [{ prompt: "Check the tests" }, expected],
  });
});

test("a file that was edited meanwhile stays, and the change doesn't happen", () => {
  const manager = open();
  const task = manager.create(input({ submissionKey: "key" }));
  const edited = `${readFileSync(path(), "utf8")}\n`;
  writeFileSync(path(), edited);
  const message = "Scheduled tasks changed in another window.";
  expect(() => manager.create(input({ submissionKey: "other" }))).toThrow(message);
  expect(() => manager.update(task.id, { title: "New" })).toThrow(message);
  expect(() => manager.delete(task.id)).toThrow(message);
  expect(manager.list()).toEqual([task]);
  expect(manager.submission("chat", "other")).toBeUndefined();
  expect(readFileSync(path(), "utf8")).toBe(edited);
});
