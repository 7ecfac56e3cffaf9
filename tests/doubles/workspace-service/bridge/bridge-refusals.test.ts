import { expect, test } from "vitest";
import { PlainBridge } from "../plain-client.ts";
import { serviceForTests } from "../service-for-tests.ts";

const all = serviceForTests();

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
  ["events of a turn that nobody started", { type: "bridge.subscription.event", kind: "done" }],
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
  bridge.socket.send({ ...event, kind: "done" });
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
