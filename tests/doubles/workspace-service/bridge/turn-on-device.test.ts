import { expect, test } from "vitest";
import { message, PlainBridge } from "../plain-client.ts";
import { serviceForTests } from "../service-for-tests.ts";

const all = serviceForTests();

test("a turn on a device hears what the user adds, answers and stops", async () => {
  const bridge = new PlainBridge(all.client);
  await bridge.connect("ada");
  const { deviceId, workspaceId, leaseId, socket } = bridge;
  const place = { storageMode: "local", targetDeviceId: deviceId, workspaceId } as const;
  all.ada.chats.add({ id: "local", ...place });
  const post = (path: string, body: object, key: string = crypto.randomUUID()) =>
    all.client.ask(`POST /v1/sessions/local/${path}`, body, { "Idempotency-Key": key });
  const said = message("Look");
  await post("turns", said, said.clientMessageId);
  const { requestId, turnId } = await socket.next("bridge.turn.start");

  const steer = () => post("steer", { text: "There", attachmentIds: [], clientMessageId: "s" });
  expect((await steer()).data.error.code).toBe("steering_unavailable");
  const { description } = all.ada.bridges.get(deviceId);
  const capabilities = [...description.capabilities, "turn-steering-v1"];
  const { mounts } = description;
  const offer = { deviceId, leaseId, capabilities, subscriptionEmail: null, mounts };
  socket.send({ type: "bridge.mounts", ...offer });
  await expect.poll(async () => (await steer()).status).toBe(200);
  const control = { method: "bridge.turn.control", workspaceId: `ws_device_${deviceId}` };
  const steering = { executionRequestId: turnId, action: "steer", payload: { text: "There" } };
  expect(await socket.next("bridge.request")).toMatchObject({ ...control, params: steering });

  const request = { id: "r", method: "item/tool/requestUserInput", params: {}, agent: "zundra" };
  const item = { id: "desktop-request-r", type: "desktopRequest", request };
  const event = { type: "bridge.subscription.event", requestId, turnId, leaseId };
  socket.send({ ...event, kind: "item", item });
  await expect.poll(() => all.ada.chats.get("local").document.requests).toHaveLength(1);
  const [asked] = all.ada.chats.get("local").document.requests;
  const answer = { answers: { place: "Here" } };
  await all.client.ask(`POST /v1/requests/${asked!.id}/answer`, { answer });
  const answered = { action: "answer", payload: { id: "r", answer } };
  expect(await socket.next("bridge.request")).toMatchObject({ ...control, params: answered });

  const next = message("Rather there");
  const id = next.clientMessageId;
  await post("queue", { action: "add", submission: next, attachments: [] });
  await post("queue", { action: "interrupt", id, turnId });
  expect(await socket.next("bridge.subscription.cancel")).toMatchObject({ requestId, turnId });
  expect(await socket.next("bridge.turn.start")).toMatchObject({ prompt: "Rather there" });
});
