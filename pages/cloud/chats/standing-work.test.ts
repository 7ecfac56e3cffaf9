import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { WorkspaceController } from "../../workspace/store/workspace-controller.ts";

const all = serviceForTests();
let computer: CloudComputer;
let store: WorkspaceController;
beforeEach(async () => {
  computer = new CloudComputer(all.service);
  store = await computer.open("chat");
  await vi.waitUntil(() => store.getSnapshot().chat?.id === "chat");
});
afterEach(() => {
  computer.close();
  vi.unstubAllGlobals();
});

const told = (check: () => void) =>
  vi.waitFor(async () => {
    await all.clock.pass(250);
    check();
  }, 5000);

test("a goal is worked on turn after turn, until it is reached or somebody stops it", async () => {
  const goal = () => store.getSnapshot().activeGoal;
  expect(await store.goals.startGoal("Count the ships")).toBe(true);
  expect(goal()).toMatchObject({ status: "running", iteration: 1 });
  all.ada.chats.end("chat");
  await told(() => expect(goal()).toMatchObject({ iteration: 2 }));
  await store.goals.pauseGoal();
  expect(goal()).toMatchObject({ status: "paused" });
  all.ada.goals.reach("chat", "Twelve");
  await told(() => expect(goal()).toMatchObject({ status: "completed", lastSummary: "Twelve" }));
  await store.goals.dismissGoal();
  expect(goal()).toBeNull();
});

test("a schedule is read from a sentence, runs at its time, and opens the form if there is no time", async () => {
  const tasks = () => store.getSnapshot().schedules;
  expect(await store.schedules.readSchedule("in 15m check the tide")).toBe("made");
  expect(tasks()).toMatchObject([{ chatId: "chat", prompt: "check the tide", runCount: 0 }]);
  await all.clock.pass(15 * 60_000);
  await told(() => expect(tasks()).toMatchObject([{ runCount: 1 }]));
  expect(all.ada.chats.get("chat").document.turns).toHaveLength(1);
  expect(await store.schedules.readSchedule("look at the sea")).toBe("unread");
  await store.schedules.deleteSchedule(tasks()[0]!.id);
  expect(all.ada.schedules.list()).toEqual([]);
});

test.each<[Parameters<typeof all.service.strike>[0]["at"], (api: WorkspaceApi) => unknown]>([
  ["GET /v1/schedules", ({ schedules }) => schedules!.list!()],
  ["GET /v1/sessions/:chat/goal", ({ goals }) => goals!.get!("chat")],
  ["GET /v1/sessions/:chat/share-options", ({ shares }) => shares!.options!("chat")],
  ["POST /v1/workspace/usage", ({ usage }) => usage!.summary!({ year: 2020 })],
])("an answer of another form reaches no page: %s", async (at, ask) => {
  all.service.strike({ name: "altered", at, value: () => '{"turns": 7}' });
  await expect(ask(store.api!)).rejects.toThrow("no readable answer");
});

test("what was used this year is known before anybody asks for it", async () => {
  await vi.waitFor(() => expect(store.api!.usage!.peek!({})).toBeDefined(), 5000);
});
