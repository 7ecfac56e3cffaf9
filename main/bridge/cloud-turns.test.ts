import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Bridge } from "../../tests/doubles/workspace-service/bridge/bridge.ts";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import { LocalBridge } from "./local-bridge.ts";
import type { LocalTurns, SubscriptionTurns } from "./services.ts";

/** Other programs may have all processors. */
const eventually = <Value>(look: () => Value) => expect.poll(look, { timeout: 20_000 });

const all = serviceForTests();

let home: string;
let bridge: LocalBridge;
let device: Bridge;
const runLocal = vi.fn<LocalTurns["run"]>();
const runPaid = vi.fn<SubscriptionTurns["run"]>();
const control = vi.fn<LocalTurns["control"]>();

const notRecorded = async () => async () => {};
const localTurns: LocalTurns = {
  busy: false,
  run: runLocal,
  control,
  notice: () => {},
  fileChange: notRecorded,
  command: notRecorded,
};
const subscription: SubscriptionTurns = {
  email: async () => "ada@x.test",
  run: runPaid,
  notice: () => {},
};

beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "turns-")));
  bridge = new LocalBridge({
    home,
    uid: "ada",
    origin: all.service.url,
    appVersion: "",
    ephemeral: false,
    token: async () => "ada",
    services: () => ({ localTurns, subscription }),
    previewPorts: () => [],
    tell: () => {},
    tellConflicts: () => {},
    blobHostSuffix: "",
    workChanged: () => {},
    onProblem: console.error,
    clock: all.clock,
  });
  await bridge.connection.ensure();
  device = all.ada.bridges.get(bridge.deviceId);
});
afterEach(async () => {
  await bridge.close();
  rmSync(home, { recursive: true });
  vi.resetAllMocks();
});

const turn = { chatId: "chat", turnId: "turn" };
const local = {
  ...turn,
  billingSource: "codex-account",
  selection: { agent: "codex" },
  prompt: "Look",
};
const paid = { ...turn, prompt: "Look", model: "gemini-4-hydrogen" };
const command = { id: "i", type: "commandExecution", command: "ls", aggregatedOutput: "secret" };

test("a turn of the device tells its steps without what they printed, and takes what the user adds", async () => {
  runLocal.mockImplementation(async (_start, folder, { item, control: take }, signal) => {
    expect(folder).toContain(join(home, "remote-device-workspaces"));
    item(command);
    const added = await new Promise<string>((resolve) =>
      take(async (text) => {
        resolve(text);
        return { accepted: true };
      }),
    );
    expect(signal.aborted).toBe(false);
    return { text: added };
  });
  const running = device.startTurn("bridge.turn.start", local);
  await eventually(() => running.events).toHaveLength(1);
  expect(JSON.stringify(running.events)).not.toContain("secret");

  const steer = { subscriptionRequestId: running.requestId, text: "There" };
  const onChannel = { workspaceId: device.channel, turnId: "turn" };
  await expect(
    device.request("bridge.subscription.steer", steer, { ...onChannel, turnId: "other" }),
  ).rejects.toThrow("failed");
  control.mockResolvedValue({ accepted: true });
  const cancel = { executionRequestId: "turn", action: "cancel", payload: {} };
  expect(await device.request("bridge.turn.control", cancel, onChannel)).toEqual({
    accepted: true,
  });
  await device.request("bridge.subscription.steer", steer, onChannel);
  expect(await running.ended).toMatchObject({ kind: "done", text: "There", revision: null });
  await expect(device.request("bridge.turn.control", cancel, onChannel)).rejects.toThrow("scope");
});

test("a chat works in whichever folder its turn names, and others see which files it changes there", async () => {
  runLocal.mockImplementation(async (_start, folder, { item }) => {
    const changes = ["src/a/index.ts", "../index.ts"].map((path) => ({
      path: join(folder, path),
      kind: "update" as const,
    }));
    item({ id: "i", type: "fileChange", changes });
    return { text: folder };
  });
  for (const name of ["first", "second", "first"]) {
    const folder = join(home, name);
    mkdirSync(folder, { recursive: true });
    const { workspaceId } = bridge.mounts.mount(folder);
    await bridge.connection.ensure();
    const running = device.startTurn("bridge.turn.start", { ...local, workspaceId });
    expect(await running.ended).toMatchObject({ kind: "done", text: folder });
    const changes = [{ path: "src/a/index.ts" }, { path: "index.ts" }];
    expect(running.events).toMatchObject([{ item: { changes } }, {}]);
    expect(bridge.mounts.folderOf("chat")).toBe(folder);
  }
});

test.each([
  ["a folder that isn't mounted", { workspaceId: "ws_other" }],
  ["a time that is over", { deadlineMs: 1 }],
  ["a project in the cloud without its tools", { execution: "cloud" }],
])("a turn for %s never begins", async (_what, fields) => {
  const started = device.startTurn("bridge.turn.start", { ...local, ...fields });
  expect(await started.ended).toMatchObject({ kind: "error", code: "scope" });
  expect(runLocal).not.toHaveBeenCalled();
});

test("a turn that is cancelled, late or failing tells one end, with a code or none of its words", async () => {
  runPaid.mockImplementation((_start, _folder, { delta }, signal) => {
    delta("");
    delta("Hm");
    return new Promise((_resolve, reject) => {
      signal.addEventListener("abort", () => reject(new Error("Somebody's own words")));
    });
  });
  const cancelled = device.startTurn("bridge.subscription.turn", paid);
  await eventually(() => cancelled.text).toBe("Hm");
  expect(bridge.isBusy).toBe(true);
  device.cancelTurn(cancelled.requestId, "turn");
  const failed = { kind: "error", code: "subscription_turn_failed" };
  expect(await cancelled.ended).toMatchObject(failed);

  // Even one that comes late has a second.
  const late = device.startTurn("bridge.subscription.turn", { ...paid, deadlineMs: 1 });
  await eventually(() => late.text).toBe("Hm");
  await all.clock.pass(1000);
  expect(await late.ended).toMatchObject(failed);

  runPaid.mockRejectedValue(new Error("attachment_too_large"));
  const refused = device.startTurn("bridge.subscription.turn", paid);
  expect(await refused.ended).toMatchObject({ kind: "error", code: "attachment_too_large" });
});
