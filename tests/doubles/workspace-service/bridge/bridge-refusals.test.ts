import { expect, test } from "vitest";
import { message, PlainBridge } from "../plain-client.ts";
import { serviceForTests } from "../service-for-tests.ts";
import type { TurnStart } from "./device-turn.ts";

const all = serviceForTests();
const capabilities = ["fs-bridge", "git", "local-preview", "attachment-transfer-v1"];
const elsewhere = { workspaceId: "ws_other", syncPolicy: "local", cwd: "/" };

test.for<[what: string, change: object]>([
  ["another account's signature", { uid: "eve" }],
  ["an old nonce", { nonce: "used" }],
  ["a folder that it hasn't told of", { workspaceId: "ws_other" }],
  ["a capability that there isn't", { capabilities: ["fs-bridge", "git", "flight"] }],
  ["an unknown member", { mood: "good" }],
])(
  "a device can't register with %s",
  async ([, { uid = "ada", nonce, ...changes }]: [string, { uid?: string; nonce?: string }]) => {
    const bridge = new PlainBridge(all.client);
    await bridge.provision();
    const socket = await all.client.open("bridge");
    const challenge = await socket.next("bridge.challenge");
    socket.send(bridge.registration(uid, nonce ?? challenge.nonce, changes));
    expect(await socket.closed).toBe(1008);
    expect(all.service.takeFaults()).toHaveLength(1);
  },
);

test.for<[what: string, message: object]>([
  ["a heartbeat for a lease that it never had", { type: "bridge.heartbeat", leaseId: "other" }],
  ["a result that nobody waits for", { type: "bridge.result", requestId: "none", ok: true }],
  [
    "events of a turn that nobody started",
    { type: "bridge.subscription.event", kind: "done", revision: null },
  ],
  [
    "folders that it hasn't told of",
    { type: "bridge.mounts", capabilities, subscriptionEmail: null, mounts: [elsewhere] },
  ],
])("a device that sends %s is cut off", async ([, changes]) => {
  const bridge = new PlainBridge(all.client);
  await bridge.connect("ada");
  const { deviceId, workspaceId, leaseId } = bridge;
  const place = { workspaceId, chatId: "chat", deadlineMs: 1, result: {} };
  const ids =
    "ok" in changes ? place : "kind" in changes ? { requestId: "r", turnId: "t" } : { deviceId };
  bridge.socket.send({ leaseId, ...ids, ...changes });
  expect(await bridge.socket.closed).toBe(1008);
  expect(all.service.takeFaults()).toHaveLength(1);
});

test.for<[what: string, answer: object]>([
  ["with another deadline", { ok: true, result: { sha256: null }, deadlineMs: 1 }],
  ["in another form", { ok: true, result: { sha256: "none" } }],
  ["with a code that there isn't", { ok: false, error: "oops" }],
  ["with too much", { ok: true, result: { sha256: null, more: "x" } }],
])("a device that answers %s is cut off", async ([, answer]) => {
  const bridge = new PlainBridge(all.client);
  await bridge.connect("ada");
  const connected = all.ada.bridges.get(bridge.deviceId);
  const removed = connected.request("bridge.fs.remove", { path: "a", expectedHash: "a" });
  await Promise.all([
    expect(removed).rejects.toThrow("The device has gone."),
    bridge.answer(() => answer),
  ]);
  expect(all.service.takeFaults()).toHaveLength(1);
});

test("nothing comes after a turn's end, and nothing after a lease without heartbeat", async () => {
  const bridge = new PlainBridge(all.client);
  await bridge.connect("ada");
  const connected = all.ada.bridges.get(bridge.deviceId);
  const turn = connected.startTurn("bridge.subscription.turn", { chatId: "chat", turnId: "t" });
  const { leaseId } = bridge;
  const event = {
    type: "bridge.subscription.event",
    requestId: turn.requestId,
    leaseId,
    turnId: "t",
  };
  bridge.socket.send({ ...event, kind: "done", revision: null });
  await turn.ended;
  bridge.socket.send({ ...event, kind: "delta", text: "And" });
  expect(await bridge.socket.closed).toBe(1008);
  expect(all.service.takeFaults()).toHaveLength(1);

  await bridge.connect("ada");
  await all.clock.pass(61_000);
  expect(await bridge.socket.closed).toBe(1001);
});

test("a folder belongs to the device that brought it, until its machine comes back", async () => {
  const machineKey = "a".repeat(32);
  const bridge = new PlainBridge(all.client);
  await bridge.provision({ machineKey });
  const successor = { deviceId: crypto.randomUUID(), machineKey };
  const { data } = await bridge.provision(successor);
  expect(data.error.code).toBe("mount_identity_changed");
  expect((await bridge.provision({ ...successor, reclaim: true })).data).toEqual({});
  all.ada.workspaces.delete(bridge.workspaceId);
  expect((await bridge.provision()).data.error.code).toBe("workspace_deleted");
});

test.for<[what: string, type: TurnStart["type"], event: object]>([
  ["another turn's events", "bridge.subscription.turn", { kind: "delta", text: "a", turnId: "u" }],
  ["a local turn in pieces", "bridge.turn.start", { kind: "delta", text: "a" }],
  ["a local turn's end without its text", "bridge.turn.start", { kind: "done", revision: null }],
])("a device that sends %s is cut off", async ([, type, event]) => {
  const bridge = new PlainBridge(all.client);
  await bridge.connect("ada");
  const connected = all.ada.bridges.get(bridge.deviceId);
  const { requestId } = connected.startTurn(type, { chatId: "chat", turnId: "t" });
  const { leaseId } = bridge;
  const told = { type: "bridge.subscription.event", requestId, leaseId, turnId: "t", ...event };
  bridge.socket.send(told);
  expect(await bridge.socket.closed).toBe(1008);
  expect(all.service.takeFaults()).toHaveLength(1);
});

test("who has used a new lease can't go back to the old one", async () => {
  const bridge = new PlainBridge(all.client);
  await bridge.connect("ada");
  const { deviceId, leaseId: old, socket } = bridge;
  all.ada.bridges.challenge(all.ada.bridges.get(deviceId).line);
  socket.send(bridge.registration("ada", (await socket.next("bridge.challenge")).nonce));
  const { leaseId } = await socket.next("bridge.registered");
  for (const used of [old, leaseId, old]) {
    socket.send({ type: "bridge.heartbeat", deviceId, leaseId: used });
  }
  expect(await socket.closed).toBe(1008);
  expect(all.service.takeFaults()).toEqual([expect.stringContaining("this lease is over")]);
});

test("a turn ends with its device's connection, and a deleted chat's turn is nobody's mistake", async () => {
  const bridge = new PlainBridge(all.client);
  await bridge.connect("ada");
  const { deviceId: targetDeviceId, workspaceId } = bridge;
  const chat = all.ada.chats.add({ storageMode: "local", targetDeviceId, workspaceId });
  const begin = async () => {
    const said = message("Look");
    const key = { "Idempotency-Key": said.clientMessageId };
    await all.client.ask(`POST /v1/sessions/${chat.id}/turns`, said, key);
    return bridge.socket.next("bridge.turn.start");
  };
  await begin();
  // The second connection is there before the first one has ended.
  await bridge.connect("ada");
  await expect.poll(() => chat.turns[0]).toMatchObject({ midTurnDeviceDisconnected: true });
  const { requestId, turnId } = await begin();
  await all.client.ask(`DELETE /v1/sessions/${chat.id}`);
  await bridge.socket.next("bridge.subscription.cancel");
  const event = { type: "bridge.subscription.event", requestId, turnId, leaseId: bridge.leaseId };
  bridge.socket.send({ ...event, kind: "item", item: { id: "i", type: "agentMessage", text: "" } });
  bridge.socket.send({ ...event, kind: "error", code: "desktop_turn_interrupted" });
  await expect.poll(() => all.service.heard("bridge.subscription.event")).toHaveLength(2);
});
