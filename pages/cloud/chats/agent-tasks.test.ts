import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";

const all = serviceForTests();
let computer: CloudComputer;

beforeEach(() => {
  computer = new CloudComputer(all.service);
});
afterEach(() => {
  computer.close();
  vi.unstubAllGlobals();
});

test("a question in between is answered, and changes nothing in the chat", async () => {
  const { id } = all.ada.chats.add({ title: "Harbour" });
  const store = await computer.open(id);
  await vi.waitFor(() => expect(store.getSnapshot().chat?.id).toBe(id));
  await store.sideQuestions.askSideQuestion("How deep is it?");
  const answer = all.ada.sideAnswer("How deep is it?");
  await vi.waitFor(() =>
    expect(store.getSnapshot().sideQuestion).toMatchObject({ running: false, text: answer }),
  );
  expect(all.ada.chats.get(id).document.turns).toEqual([]);
});

test("helpers and tasks in the background are asked where their chat works", async () => {
  const { id } = all.ada.chats.add({ title: "Harbour" });
  all.ada.chats.send(id, { text: "Look" });
  const item = { type: "backgroundTask", text: "12 boats", status: "inProgress" };
  const { id: taskId } = all.ada.chats.item(id, item);
  const { agentTasks } = computer.api();
  await vi.waitFor(async () =>
    expect(await agentTasks!.background!(id, taskId, "read")).toMatchObject({ text: "12 boats" }),
  );
  await agentTasks!.action!(id, "helper", "stop");
  await agentTasks!.refresh!(id);
  const asked = all.service.heard("POST /v1/sessions/:chat/agent-tasks");
  expect(asked).toHaveLength(3);
});
