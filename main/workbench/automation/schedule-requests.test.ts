import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startGeminiDouble } from "../../../tests/doubles/gemini-api.ts";
import { ManualClock } from "../../../tests/doubles/manual-clock.ts";
import { ScriptedRuntime } from "../../../tests/doubles/scripted-runtime.ts";
import {
  noCapabilities,
  type TestWorkbench,
  testWorkbench,
} from "../../../tests/doubles/test-workbench.ts";
import { scheduleTools } from "./schedule-tools.ts";

/** A Friday, 10:00 in Berlin; summer time begins on Sunday. */
const now = "2025-03-28T09:00:00Z";

let gemini: Awaited<ReturnType<typeof startGeminiDouble>>;
let clock: ManualClock;
let bench: TestWorkbench;
let chatId: string;
let isSignedIn: boolean;

beforeEach(async () => {
  vi.stubEnv("TZ", "Europe/Berlin");
  gemini = await startGeminiDouble();
  clock = new ManualClock(now);
  isSignedIn = true;
  bench = testWorkbench(new ScriptedRuntime(), {
    clock,
    account: { authorize: () => isSignedIn },
    paying: {
      getKey: () => gemini.key,
      getGeminiBaseUrl: () => gemini.url,
      getCapabilities: noCapabilities,
    },
  });
  chatId = bench.workbench.chats.create().id;
});
afterEach(async () => {
  await bench.close();
  await gemini.close();
  vi.unstubAllEnvs();
});

const tasks = () => bench.workbench.schedules.list();
const submit = (text: string, key?: string) =>
  bench.workbench.scheduleRequests.submitText(chatId, text, key);
const deleteDraft = () => bench.workbench.chats.delete(chatId, { onlyEmptyDraft: true });
/** What the model answers to each question about `request`. */
const answer = (request: string, fields: object) =>
  gemini.script(`request\\":\\"${request}`, [{ text: JSON.stringify(fields) }]);

test("a sentence becomes a task at once, and a model writes its prompt meanwhile", async () => {
  answer("check tests", { prompt: "Run the tests and report what fails." });
  const task = await submit("in 15m check tests", "one");
  expect(task).toMatchObject({ preparingPrompt: true, runAt: "2025-03-28T09:15:00.000Z" });
  expect(await submit("in 15m check tests", "two")).toMatchObject({ alreadyScheduled: true });
  await expect.poll(tasks).toMatchObject([
    {
      title: "check tests",
      userRequest: "check tests",
      prompt: "Run the tests and report what fails.",
      promptInfo: { source: "model", billing: "google-api" },
    },
  ]);
  expect(bench.workbench.chats.summary(chatId).title).toBe("check tests");
  expect(await submit("in 15m check tests", "one")).toMatchObject({ alreadyScheduled: true });
  await submit("in 15m check tests", "three");
  expect(tasks()).toHaveLength(2);
});

test.each([
  [{ kind: "cron", cronExpression: "0 9 * * 1-5" }, "2025-03-31T07:00:00.000Z"],
  [{ kind: "once", runAtIso: "2025-03-31T09:00:00" }, "2025-03-31T07:00:00.000Z"],
  [{ kind: "once", runAtIso: "2025-03-31T09:00:00+01:00" }, "2025-03-31T07:00:00.000Z"],
  [{ kind: "once", runAtIso: "2025-03-31T09:00:00Z" }, "2025-03-31T09:00:00.000Z"],
  [{ kind: "once", runAtIso: "2025-03-28T09:00:00" }, undefined],
  [{ kind: "interval", intervalSeconds: 5 }, undefined],
  [{ kind: "cron", cronExpression: "0 9 * * 1-5", valid: false }, undefined],
])("what a model reads as %j runs next at %s", async (read, nextRunAt) => {
  answer("on Monday at nine", { valid: true, prompt: "Check the tests.", ...read });
  const made = submit("on Monday at nine check the tests");
  const refusal = await made.then(
    () => "",
    (error: Error) => error.message,
  );
  expect(refusal).toContain(nextRunAt ? "" : "Enter a time and a task");
  const [task] = tasks();
  expect([task?.nextRunAt, task?.prompt]).toEqual([nextRunAt, nextRunAt && "Check the tests."]);
});

test("a chat is no empty draft while a model still reads what is to be done in it", async () => {
  const meanwhile: Promise<boolean>[] = [];
  const read = () => {
    meanwhile.push(deleteDraft());
    return { text: "Nothing of use" };
  };
  gemini.script('request\\":\\"on Monday', [read]);
  await expect(submit("on Monday at nine check the tests")).rejects.toThrow("Enter a time");
  expect(await Promise.all(meanwhile)).toEqual([false]);
  expect(await deleteDraft()).toBe(true);
});

test("a sentence with a secret reaches no model", async () => {
  const secret = `sk-${"x".repeat(20)}`;
  await expect(submit(`on Monday use ${secret}`)).rejects.toThrow("Enter a time and a task");
  await submit(`in 15m use ${secret}`);
  await expect
    .poll(tasks)
    .toMatchObject([
      { prompt: `use ${secret}`, promptInfo: { source: "original", reason: "verbatim" } },
    ]);
  expect(JSON.stringify(gemini.requests)).not.toContain(secret);

  // Agents read the tasks of their chat, and the names of all.
  const { schedules, scheduleRequests, store, chats } = bench.workbench;
  const tools = scheduleTools(() => ({ schedules, scheduleRequests, store, clock }));
  expect(JSON.stringify([tools.list(chatId), chats.list()])).not.toContain(secret);
  const change = { prompt: "use [redacted] twice" };
  await expect(tools.update(chatId, tasks()[0]!.id, change, "turn")).rejects.toThrow("a secret");
});

test("other words in the form get another prompt, and a reviewed one stays as it is", async () => {
  const { scheduleRequests, scheduleDrafts } = bench.workbench;
  answer("water", { prompt: "Remind me to water the beans." });
  const instruction = "water the beans";
  const preview = await scheduleDrafts.preview(chatId, { instruction, recurring: true });
  const form = { prompt: instruction, kind: "daily", timeOfDay: "09:00" } as const;
  const { prompt: executionPrompt, draftId } = preview;
  const task = await scheduleRequests.submitForm(chatId, { ...form, executionPrompt, draftId });
  expect(task).toMatchObject({ prompt: executionPrompt, promptInfo: { source: "model" } });

  const update = (input: object) => scheduleRequests.updateForm(task.id, input);
  expect(await update({ prompt: instruction, title: "Beans" })).toMatchObject({
    title: "Beans",
    prompt: executionPrompt,
  });
  expect(await update({ prompt: "feed the cat" })).toMatchObject({
    prompt: "feed the cat",
    promptInfo: { source: "original", reason: "invalid-output" },
    userRequest: "feed the cat",
  });
  expect(await update({ prompt: "feed the cat", executionPrompt: "Feed it!" })).toMatchObject({
    prompt: "Feed it!",
    promptInfo: { source: "reviewed" },
  });
  const edited = update({ prompt: "walk the dog", kind: "interval", intervalMinutes: 30 });
  bench.workbench.schedules.update(task.id, { kind: "interval", intervalMinutes: 60 });
  await expect(edited).rejects.toThrow("The task changed while its prompt was being prepared.");
});

test("an agent's call makes one task, however often it is made", async () => {
  const { schedules, scheduleRequests, store } = bench.workbench;
  const tools = scheduleTools(() => ({ schedules, scheduleRequests, store, clock }));
  const call = { prompt: "Check it.", kind: "weekly", time_of_day: "9:00", days_of_week: ["mon"] };
  const task = await tools.create(chatId, call, "turn");
  expect(task).toMatchObject({ cronExpression: "0 9 * * 1", promptInfo: { source: "agent" } });
  expect(await tools.create(chatId, call, "turn")).toMatchObject({ alreadyScheduled: true });
  await expect(tools.create(chatId, { prompt: "Check it." }, "turn")).rejects.toThrow("cadence");
  expect(
    await tools.update(chatId, task.id, { schedule_text: "every 2 hours" }, "turn"),
  ).toMatchObject({ kind: "interval", intervalMs: 7_200_000 });
  expect(() => tools.setEnabled("another", task.id, false)).toThrow("was not found");
});

test("what is due waits for a sign-in, and then runs once", async () => {
  await submit("every 30 minutes check tests");
  await expect.poll(() => tasks()[0]?.preparingPrompt).toBeUndefined();
  isSignedIn = false;
  await clock.pass(3 * 3_600_000);
  expect(tasks()[0]).toMatchObject({ enabled: true, runCount: 0 });
  await expect(submit("in 15m check tests")).rejects.toThrow("unavailable");
  isSignedIn = true;
  await clock.pass(60_000);
  expect(tasks()[0]).toMatchObject({ enabled: true, runCount: 1 });
});
