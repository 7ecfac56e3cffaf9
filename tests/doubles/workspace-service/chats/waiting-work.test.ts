import { expect, test } from "vitest";
import { message, PlainBridge } from "../plain-client.ts";
import { serviceForTests } from "../service-for-tests.ts";

const all = serviceForTests();

const said = () =>
  all.ada.chats
    .get("chat")
    .document.turns.map(({ items: [first], status }) => [first?.text, status]);

test("messages that wait go out one by one, and stop after a turn that went wrong", async () => {
  const act = (action: object) => all.client.ask("POST /v1/sessions/chat/queue", action);
  all.ada.chats.send("chat", { text: "First" });
  const [second, third] = ["Second", "Third"].map((text) => message(text));
  for (const submission of [second, third, second]) {
    await act({ action: "add", submission, attachments: [] });
  }
  await act({ action: "reorder", id: third!.clientMessageId, toIndex: 0 });
  all.ada.chats.end("chat");
  all.ada.chats.end("chat", "failed", "Tired");
  const { data } = await all.client.ask("GET /v1/sessions/chat/queue");
  expect(data).toMatchObject({ paused: true, pauseReason: "failed", items: [{ text: "Second" }] });
  await act({ action: "resume" });
  expect(said()).toEqual([
    ["First", "completed"],
    ["Third", "failed"],
    ["Second", "starting"],
  ]);
});

test("a message that is being sent stays first, and as it is", async () => {
  const act = (action: object) => all.client.ask("POST /v1/sessions/chat/queue", action);
  const release = all.ada.queues.holdSending();
  const [first, second] = [message("First"), message("Second")];
  for (const submission of [first, second]) {
    await act({ action: "add", submission, attachments: [] });
  }
  await act({ action: "remove", id: first.clientMessageId });
  const { data } = await act({ action: "reorder", id: second.clientMessageId, toIndex: 0 });
  expect(data.items).toMatchObject([
    { text: "First", status: "sending" },
    { text: "Second", status: "queued" },
  ]);
  release();
  expect(said()).toEqual([["First", "starting"]]);
});

test("a message for a device that is away waits until it comes", async () => {
  const bridge = new PlainBridge(all.client);
  const look = message("Look");
  const selection = { ...look.selection, agent: "codex" };
  const { deviceId: targetDeviceId } = bridge;
  const wake = { ...look, selection, requiresBrowser: false, targetDeviceId };
  await all.client.ask("POST /v1/sessions/chat/wake-queue", wake);
  expect(said()).toEqual([]);
  await bridge.connect("ada");
  const start = await bridge.socket.next("bridge.turn.start");
  expect(start).toMatchObject({ prompt: "Look", chatId: "chat" });
  const { leaseId } = bridge;
  const { requestId, turnId } = start;
  const tell = (event: object) =>
    bridge.socket.send({ type: "bridge.subscription.event", requestId, leaseId, turnId, ...event });
  tell({ kind: "done", text: "Seen.", revision: null });
  const { data } = await expect
    .poll(() => all.client.ask("GET /v1/sessions/chat/wake-queue"))
    .toMatchObject({ data: { items: [{ status: "completed" }] } })
    .then(() => all.client.ask("GET /v1/sessions/chat"));
  expect(data.turns[0].items.at(-1)).toMatchObject({ text: "Seen." });
});

test("a goal goes on turn after turn until it is reached", async () => {
  const place = "/v1/sessions/chat/goal";
  await all.client.ask(`POST ${place}`, { objective: "Tidy up", maxIterations: 3 });
  all.ada.chats.end("chat");
  all.ada.goals.reach("chat", "All tidy.");
  all.ada.chats.end("chat");
  const { data } = await all.client.ask(`GET ${place}`);
  expect(data).toMatchObject({ status: "completed", iteration: 2, lastSummary: "All tidy." });
  expect(said()).toHaveLength(2);
});

test("a schedule keeps to the time of its own zone", async () => {
  const input = {
    prompt: "Water the plants",
    kind: "daily",
    timeOfDay: "10:00",
    timezone: "Europe/Berlin",
  };
  const ask = () =>
    all.client.ask("POST /v1/schedules", {
      chatId: "chat",
      input: { ...input, submissionId: "s" },
    });
  expect((await ask()).data.nextRunAt).toBe("2027-03-01T09:00:00.000Z");
  expect((await ask()).data.alreadyScheduled).toBe(true);
  await all.clock.pass(30 * 60_000);
  expect(said()).toEqual([["Water the plants", "starting"]]);
  const [task] = (await all.client.ask("GET /v1/schedules?chatId=chat")).data;
  expect(task).toMatchObject({ nextRunAt: "2027-03-02T09:00:00.000Z", runCount: 1 });
  const place = `PATCH /v1/schedules/${task.id}`;
  const change = (changes: object) =>
    all.client.ask(place, { input: { timezone: "Europe/Berlin", ...changes } });
  expect((await change({ title: "Garden" })).data).toEqual({ ...task, title: "Garden" });
  expect((await change({ timeOfDay: "25:00" })).data.error.code).toBe("invalid_schedule");
});
