import type { ScheduledTask } from "@zundra/protocol/records/schedules";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";

beforeEach(() => {
  vi.stubGlobal("localStorage", { getItem: () => null, setItem: () => undefined });
});
afterEach(() => vi.unstubAllGlobals());

const taskOf = (chatId: string, fields: Partial<ScheduledTask> = {}): ScheduledTask => ({
  id: "task",
  chatId,
  title: "Check it",
  prompt: "Check it",
  cwd: "/w",
  agent: "zundra",
  model: "",
  effort: "medium",
  permission: "ask",
  kind: "interval",
  scheduleText: "Every 30m",
  intervalMs: 1_800_000,
  enabled: true,
  nextRunAt: "2030-01-01T00:00:00Z",
  runCount: 0,
  createdAt: "2025-01-01T00:00:00Z",
  ...fields,
});

/** A page with a chat; the program keeps `tasks` and tells each change. */
async function openWithChat() {
  const opened = await openPageStore();
  const { main, program, store } = opened;
  const { id } = program.chats.add({ title: "Tides" });
  await store.chatList.refreshList();
  await store.chats.selectChat(id);
  await settled();
  let tasks: ScheduledTask[] = [];
  const change = (next: ScheduledTask[]) => {
    tasks = next;
    program.tell({ type: "schedules-updated", tasks });
  };
  const keys: (string | null | undefined)[] = [];
  /** What becomes of the next question. */
  const next: { isLost?: boolean; isRefused?: boolean; answered?: Promise<void> } = {};
  main.answer({
    "schedules:list": (chatId) => tasks.filter((task) => !chatId || task.chatId === chatId),
    "schedules:create-text": (chatId, text, key) => {
      keys.push(key);
      if (!text.startsWith("in ")) throw new Error("[zundra:schedule-parse] Enter a time.");
      const known = tasks.find(({ submissionKey }) => submissionKey === key);
      if (known) return { ...known, alreadyScheduled: true };
      const task = taskOf(chatId, { ...(key && { submissionKey: key }), title: text });
      change([...tasks, task]);
      if (next.isLost) throw new Error("No answer.");
      return task;
    },
    "schedules:set-enabled": async (taskId, enabled) => {
      if (next.isRefused) throw new Error("The disk is full.");
      await next.answered;
      change(tasks.map((task) => (task.id === taskId ? { ...task, enabled } : task)));
      return tasks[0]!;
    },
    "schedules:delete": () => {
      change([]);
      return true;
    },
  });
  /** Nobody hears of it. */
  const changeUntold = (untold: ScheduledTask[]) => void (tasks = untold);
  return { ...opened, id, change, changeUntold, keys, next };
}

test("a sentence becomes a task once, though its first answer was lost", async () => {
  const { store, id, keys, next } = await openWithChat();
  const { schedules, composer, agents } = store;
  agents.setWorkflowMode("schedule");
  composer.setDraft("in 5m check it");
  next.isLost = true;
  await store.sending.send();
  expect(store.getSnapshot()).toMatchObject({ draft: "in 5m check it", notice: { error: true } });
  await store.sending.send();
  await settled();
  expect(new Set(keys).size).toBe(1);
  expect(store.getSnapshot()).toMatchObject({
    draft: "",
    workflowMode: null,
    schedules: [{ title: "in 5m check it" }],
    canvasOpen: true,
    canvasItem: { id: `schedule:${id}` },
    scheduleFocusId: "task",
    notice: { message: "schedule.alreadyScheduled" },
  });
  await schedules.deleteSchedule("task");
  expect(store.getSnapshot()).toMatchObject({ canvasOpen: false, canvasItem: null, schedules: [] });
});

test("what an agent plans in a chat that nobody looks at shows when the chat is opened", async () => {
  const { store, program, id, change } = await openWithChat();
  const other = program.chats.add({ title: "Moon" });
  await store.chatList.refreshList();
  program.tell({ type: "schedule-created", chatId: other.id, taskId: "second" });
  change([taskOf(id), taskOf(other.id, { id: "second" })]);
  await settled();
  expect(store.getSnapshot().canvasOpen).toBe(false);
  await store.chats.selectChat(other.id);
  await settled();
  const shown = { canvasItem: { id: `schedule:${other.id}` }, scheduleFocusId: "second" };
  expect(store.getSnapshot()).toMatchObject({ canvasOpen: true, ...shown });
});

test("whoever opens the tasks of a chat sees them as they are now", async () => {
  const { store, id, change, changeUntold } = await openWithChat();
  change([taskOf(id), taskOf("another", { id: "other" })]);
  await settled();
  changeUntold([taskOf(id, { title: "Check it twice" })]);
  store.schedules.openScheduleSidebar();
  await settled();
  expect(store.getSnapshot().schedules).toMatchObject([
    { id: "other" },
    { title: "Check it twice" },
  ]);
});

test("words in which nobody finds a time open the form, also where there are no schedules", async () => {
  const { store } = await openWithChat();
  store.chats.newChat();
  store.composer.setDraft("/schedule daily check it");
  await store.sending.send();
  expect(store.getSnapshot()).toMatchObject({
    draft: "/schedule daily check it",
    canvasOpen: true,
    canvasItem: { id: "schedule:new", content: "daily check it" },
    schedules: [],
  });
});

test("a task that can't be paused goes on, and one that is deleted elsewhere stays away", async () => {
  const { store, id, change, next } = await openWithChat();
  change([taskOf(id), taskOf("other", { id: "second" })]);
  await settled();
  const [task, second] = store.getSnapshot().schedules;
  next.isRefused = true;
  const toggled = store.schedules.toggleSchedule("task", false);
  expect(store.getSnapshot().schedules[0]?.enabled).toBe(false);
  await toggled;
  expect(store.getSnapshot().schedules).toEqual([task, second]);
  change([taskOf(id, { runCount: 1 }), taskOf("other", { id: "second" })]);
  await settled();
  expect(store.getSnapshot().schedules[1]).toBe(second);

  next.isRefused = false;
  const waiting: (() => void)[] = [];
  next.answered = new Promise((resolve) => void waiting.push(resolve));
  const late = store.schedules.toggleSchedule("task", false);
  change([]);
  await settled();
  waiting[0]?.();
  await late;
  expect(store.getSnapshot().schedules).toEqual([]);
});
