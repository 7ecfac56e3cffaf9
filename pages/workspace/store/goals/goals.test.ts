import type { GoalState } from "@zundra/protocol/records/goals";
import { expect, test } from "vitest";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";

const goalOf = (chatId: string, changes: Partial<GoalState> = {}): GoalState => ({
  id: "goal",
  chatId,
  objective: "Tides",
  maxIterations: 5,
  iteration: 1,
  status: "running",
  startedAt: "2026-01-01T00:00:00Z",
  updatedAt: "2026-01-01T00:00:00Z",
  ...changes,
});

async function openWithGoals() {
  const opened = await openPageStore();
  const { main, program } = opened;
  main.answer({
    "goals:start": (chatId) => ({ chat: program.chats.get(chatId), goal: goalOf(chatId) }),
    "goals:dismiss": () => true,
  });
  return opened;
}

test("a goal begins a chat of its own; what can't begin keeps its text", async () => {
  const { program, store } = await openWithGoals();
  store.composer.setDraft("Tides");
  program.next("chats:create", "refused");
  expect(await store.goals.startGoal("Tides")).toBe(false);
  expect(store.getSnapshot()).toMatchObject({ draft: "Tides", notice: { error: true } });

  expect(await store.goals.startGoal("Tides")).toBe(true);
  const { draft, selected, activeGoal } = store.getSnapshot();
  expect([draft, activeGoal?.chatId]).toEqual(["", selected]);
  store.chats.newChat();
  expect(store.getSnapshot().activeGoal).toBeNull();
});

test("a goal shows its newest state, and goes when the user writes on after it was reached", async () => {
  const { main, store } = await openWithGoals();
  await store.goals.startGoal("Tides");
  const chatId = store.getSnapshot().selected ?? "";
  const tell = (changes: Partial<GoalState>) =>
    main.tell("workbench:event", { type: "goal-updated", chatId, goal: goalOf(chatId, changes) });
  await tell({ status: "completed", updatedAt: "2026-01-01T00:00:02Z" });
  await tell({ status: "running", updatedAt: "2026-01-01T00:00:01Z" });
  expect(store.getSnapshot().activeGoal?.status).toBe("completed");
  store.composer.setDraft("Thanks");
  await expect.poll(() => store.getSnapshot().activeGoal).toBeNull();
});
