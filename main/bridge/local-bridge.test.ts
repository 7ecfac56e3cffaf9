import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { homedir, tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { sha256 } from "@zundra/system/sha256";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { Bridge } from "../../tests/doubles/workspace-service/bridge/bridge.ts";
import {
  type BridgeMethod,
  results,
} from "../../tests/doubles/workspace-service/bridge/results.ts";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import { LocalBridge } from "./local-bridge.ts";
import { registryPath } from "./registry.ts";
import type { BridgeServices } from "./services.ts";

/** Other programs may have all processors. */
const eventually = <Value>(look: () => Value) => expect.poll(look, { timeout: 20_000 });

const all = serviceForTests();

let home: string;
let folder: string;
let services: BridgeServices | undefined;
let news: object[];
let problems: unknown[];
let bridge: LocalBridge;

const open = () =>
  new LocalBridge({
    home,
    uid: "ada",
    origin: all.service.url,
    appVersion: "1.0",
    ephemeral: false,
    token: async () => "ada",
    services: () => services,
    previewPorts: () => [8080],
    tell: (told) => news.push(told),
    tellConflicts: () => {},
    blobHostSuffix: "",
    workChanged: () => {},
    onProblem: (error) => problems.push(error),
    clock: all.clock,
  });

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "home-"));
  folder = realpathSync(mkdtempSync(join(tmpdir(), "mounted-")));
  writeFileSync(join(folder, "note.txt"), "one");
  writeFileSync(join(folder, ".env"), "KEY=secret");
  services = undefined;
  news = [];
  problems = [];
  bridge = open();
});
afterEach(async () => {
  await bridge.close();
  for (const path of [home, folder]) rmSync(path, { recursive: true });
});

/** The device, as the service sees it once it is connected. */
async function connected(): Promise<Bridge> {
  await eventually(() => bridge.connection.line).toBeDefined();
  return all.ada.bridges.get(bridge.deviceId);
}
async function mounted(): Promise<Bridge> {
  bridge.mounts.mount(folder);
  return connected();
}
const read = (name = "note.txt") => readFileSync(join(folder, name), "utf8");
const base64 = (text: string) => Buffer.from(text).toString("base64");
const change = (text: string) => ({
  path: "note.txt",
  data: base64(text),
  expectedHash: sha256(read()),
});

test("a chat elsewhere reads and changes the mounted folder, and finds no secret", async () => {
  const device = await mounted();
  expect(await device.request("bridge.fs.list")).toEqual([
    { name: "note.txt", path: "note.txt", kind: "file" },
  ]);
  expect(await device.request("bridge.fs.read", { path: "note.txt" })).toMatchObject({
    data: base64("one"),
  });
  await device.request("bridge.fs.write", change("two"), { permission: "edit" });
  expect(read()).toBe("two");
  expect(await device.request("bridge.fs.search", { query: "TWO" })).toMatchObject({
    hits: [{ path: "note.txt", line: 1, text: "two" }],
  });
  expect(await device.request("bridge.fs.search", { query: "secret" })).toMatchObject({ hits: [] });
  for (const path of [".env", "../note.txt", "/etc/passwd", ".git/config"]) {
    await expect(device.request("bridge.fs.read", { path })).rejects.toThrow("scope");
  }
  expect((await bridge.status()).mounts).toMatchObject([{ cwd: folder, chatIds: ["chat"] }]);
});

test("without a permission the user is asked in the chat, and a no changes nothing", async () => {
  const device = await mounted();
  const asked = async () => {
    await eventually(() => device.approvals.size).toBe(1);
    return [...device.approvals.values()][0]!;
  };
  const refused = device.request("bridge.fs.write", change("two"), { permission: "ask" });
  const question = await asked();
  expect(question).toMatchObject({ toolName: "fs.write", chatId: "chat" });
  expect(bridge.isBusy).toBe(false);
  device.approve(question.approvalId, false);
  await expect(refused).rejects.toThrow("denied");
  expect(read()).toBe("one");

  const allowed = device.request("bridge.fs.write", change("two"));
  device.approve((await asked()).approvalId, true);
  await allowed;
  expect(read()).toBe("two");
  await device.request(
    "bridge.fs.remove",
    { ...change(""), data: undefined },
    { cloudApproved: true },
  );
  expect(() => read()).toThrow("ENOENT");
  // A request is worked on once, however often it comes.
  const once = { requestId: "once", permission: "full" };
  const made = { path: "new.txt", data: base64("new"), expectedHash: null };
  const write = () => device.request("bridge.fs.write", made, once);
  const [first, second] = await Promise.all([write(), write()]);
  expect([second, await write()]).toEqual([first, first]);
  // What was long and only read isn't held for that.
  for (const [length, holds] of [
    [10, true],
    [1e6, false],
  ] as const) {
    const look = () => device.request("bridge.fs.read", { path: "x" }, { requestId: `${length}` });
    writeFileSync(join(folder, "x"), "a".repeat(length));
    const before = await look();
    writeFileSync(join(folder, "x"), "b".repeat(length));
    expect(JSON.stringify(await look()) === JSON.stringify(before)).toBe(holds);
  }
});

test("commands and the whole computer wait for a yes here, whatever the service says", async () => {
  writeFileSync(join(folder, "package.json"), JSON.stringify({ scripts: { test: "echo ran" } }));
  const device = await mounted();
  const argv = ["npm", "test"];
  const onChannel = { workspaceId: device.channel, cloudApproved: true };
  const beyondFiles = () => [
    device.request("bridge.exec.run", { argv }, { cloudApproved: true }),
    device.request("bridge.git.switch", { branch: "main" }, { cloudApproved: true }),
    device.request("bridge.device.call", { name: "device_fs_list" }, onChannel),
  ];
  const offline = { status: "rejected", reason: new Error("offline") };
  expect(await Promise.allSettled(beyondFiles())).toEqual([offline, offline, offline]);
  expect(device.description.capabilities).not.toContain("exec");

  services = { deviceHost: async ({ method }) => ({ method }) };
  await bridge.followConsent();
  await eventually(() => device.description.capabilities).toContain("device-host-v1");
  const { sha256: packageSha256 } = (await device.request("bridge.exec.describe", { argv })) as {
    sha256: string;
  };
  expect(await device.request("bridge.exec.run", { argv, packageSha256 })).toMatchObject({
    exitCode: 0,
    output: expect.stringContaining("ran") as string,
  });
  const call = device.request("bridge.device.call", {}, onChannel);
  expect(await call).toEqual({ method: "bridge.device.call" });

  // Only what is as it was described runs with the yes of somebody elsewhere.
  const scripts = { test: "echo other", deploy: "rm -rf x" };
  writeFileSync(join(folder, "package.json"), JSON.stringify({ scripts }));
  const old = device.request("bridge.exec.run", { argv, packageSha256 }, { cloudApproved: true });
  await expect(old).rejects.toThrow("conflict");
  const risky = device.request("bridge.exec.run", { argv: ["npm", "run", "deploy"] });
  await eventually(() => device.approvals.size).toBe(1);
  const agreed = services;
  services = undefined;
  for (const approvalId of device.approvals.keys()) device.approve(approvalId, true);
  await expect(risky).rejects.toThrow("offline");
  services = agreed;

  const endless = new Promise((_resolve, reject) => {
    services = {
      deviceHost: (_request, signal) =>
        new Promise(() => signal.addEventListener("abort", () => reject(signal.reason as Error))),
    };
  });
  void device.request("bridge.device.call", {}, onChannel).catch(() => {});
  await eventually(() => bridge.isBusy).toBe(true);
  services = undefined;
  await bridge.followConsent();
  await expect(endless).rejects.toThrow("expired");
  expect(await Promise.allSettled(beyondFiles())).toEqual([offline, offline, offline]);
});

test("a request counts in its time, its place and under the present lease alone", async () => {
  const device = await mounted();
  const list = (options: object) => device.request("bridge.fs.list", {}, options);
  const inSeconds = (seconds: number) => ({ deadlineMs: all.service.time.now() + seconds * 1000 });
  await list(inSeconds(119));
  const { leaseId } = device;
  all.ada.bridges.challenge(device.line);
  await eventually(() => device.leaseId).not.toBe(leaseId);
  for (const options of [inSeconds(121), inSeconds(-1), { leaseId }, { leaseId: "other" }]) {
    await expect(list(options)).rejects.toThrow("scope");
  }
  await expect(list({ workspaceId: "ws_other" })).rejects.toThrow("offline");
  const control = { executionRequestId: "turn", action: "cancel" };
  await expect(device.request("bridge.turn.control", control, { turnId: "turn" })).rejects.toThrow(
    "scope",
  );
  expect(await device.request("bridge.sync.barrier")).toEqual({ revision: null });
});

test("deadlines are read by the service's clock", async () => {
  all.service.time.offsetMs = 86_400_000;
  const device = await mounted();
  expect(await device.request("bridge.fs.list")).toHaveLength(1);
});

test("a lost or silent line comes back by itself, as the same device", async () => {
  const first = await mounted();
  first.cut();
  await eventually(() => bridge.connection.line).toBeUndefined();
  await all.clock.pass(2500);
  const second = await connected();
  expect(second).not.toBe(first);

  all.service.strike({ name: "silent", at: "bridge.request" });
  second.request("bridge.fs.list").catch(() => {});
  // A ping goes with each heartbeat.
  await all.clock.pass(40_000);
  expect(bridge.connection.line).toBeUndefined();
  await all.clock.pass(2500);
  const third = await connected();
  expect(await third.request("bridge.fs.list")).toHaveLength(1);
});

test("folders and the device are the same after a new start, and a folder that was moved is found", async () => {
  await mounted();
  const { deviceId, mounts } = await bridge.status();
  await bridge.close();
  const moved = `${folder}-moved`;
  renameSync(folder, moved);
  folder = moved;

  bridge = open();
  bridge.restore();
  const device = await connected();
  expect(device.description).toMatchObject({
    deviceId,
    mounts: [{ workspaceId: mounts[0]?.workspaceId, cwd: moved }],
  });
});

test("a folder that comes while the service is away is told later, and one that another device has keeps no other out", async () => {
  const device = await mounted();
  const other = realpathSync(mkdtempSync(join(tmpdir(), "other-")));
  all.service.strike({ name: "away", at: "POST /v1/workspaces" });
  const { workspaceId } = bridge.mounts.mount(other);
  const later = async () => {
    await all.clock.pass(2500);
    return device.description.mounts;
  };
  await eventually(later).toHaveLength(2);

  const refusal = "409 mount_identity_changed";
  all.service.strike({ name: "refuses", at: "POST /v1/workspaces", value: refusal, times: 2 });
  device.cut();
  await eventually(() => bridge.connection.line).toBeUndefined();
  await all.clock.pass(2500);
  expect((await connected()).description.mounts).toMatchObject([{ workspaceId }]);
  rmSync(other, { recursive: true });
});

test("what the user lets go of elsewhere isn't reached any more", async () => {
  const device = await mounted();
  const [{ workspaceId } = { workspaceId: "" }] = device.description.mounts;
  device.send({ type: "bridge.unmount", workspaceId, leaseId: device.leaseId });
  await eventually(() => device.description.mounts).toEqual([]);
  await expect(device.request("bridge.fs.list", {}, { workspaceId })).rejects.toThrow("offline");

  const again = bridge.mounts.mount(folder);
  expect(again.workspaceId).not.toBe(workspaceId);
  await eventually(() => device.description.mounts).toHaveLength(1);
  all.ada.workspaces.delete(again.workspaceId);
  device.cut();
  await eventually(() => bridge.connection.line).toBeUndefined();
  await all.clock.pass(2500);
  await eventually(async () => (await bridge.status()).mounts).toEqual([]);
});

test("after a new installation this machine takes its folders back, and the user says where moved ones are", async () => {
  await mounted();
  const before = await bridge.status();
  const [{ workspaceId } = { workspaceId: "" }] = before.mounts;
  await bridge.close();
  const path = registryPath(home, "ada");
  writeFileSync(path, "{", { mode: 0o600 });

  bridge = open();
  expect(problems).toHaveLength(1);
  expect(readdirSync(dirname(path)).some((name) => name.includes("damaged"))).toBe(true);
  expect(bridge.deviceId).not.toBe(before.deviceId);
  const candidate = { workspaceId, cwd: folder };
  const others = [
    candidate,
    candidate,
    { workspaceId: "ws_1", cwd: folder },
    { ...candidate, cwd: "/none" },
  ];
  const { reattachment } = bridge;
  // The service could name any folder.
  expect(await reattachment.reclaimSameMachine([candidate], async () => false)).toEqual([]);
  const reclaimed = await reattachment.reclaimSameMachine(others, async () => true);
  expect(reclaimed).toEqual([workspaceId]);
  const device = await connected();
  expect(device.description.mounts).toMatchObject([{ workspaceId, cwd: folder }]);

  const moved = join(folder, "inner");
  mkdirSync(moved);
  expect(await reattachment.reconnectFolder(workspaceId, moved)).toEqual({
    workspaceId,
    path: moved,
  });
  await eventually(() => device.description.mounts).toMatchObject([{ cwd: moved }]);
  expect(await device.request("bridge.fs.list")).toEqual([]);
  await expect(reattachment.reconnectFolder(workspaceId, homedir())).rejects.toThrow(
    "protected_directory",
  );
});

test("whatever a hostile service asks for, without a yes nothing outside the folder is read or changed", async () => {
  // Other runs of the tests have their folders beside this one.
  const name = `${basename(folder)}-outside.txt`;
  const outside = join(dirname(folder), name);
  writeFileSync(outside, "outside");
  symlinkSync(dirname(folder), join(folder, "way"));
  const device = await mounted();
  const paths = [`../${name}`, outside, `way/${name}`, `@context/x/${name}`, "", "a\0b"];
  const values = [...paths, ".env", ".git/hooks/x", "x".repeat(1e5), null, -1, 1e300, [], {}];
  const methods = (Object.keys(results) as BridgeMethod[]).filter(
    (method) => method !== "bridge.request.cancel" && method !== "bridge.sync.barrier",
  );
  const answers = methods.flatMap((method) =>
    values.map((value) => {
      const params = Object.fromEntries(
        ["path", "directory", "cwd", "query", "branch", "offset", "name", "transferId"].map(
          (name) => [name, value],
        ),
      );
      const order = {
        ...params,
        data: "eA==",
        length: 1e300,
        expectedHash: null,
        argv: [value],
        recursive: true,
      };
      const options = { permission: "full", cloudApproved: true, chatId: "chat" };
      return device.request(method, order, options);
    }),
  );
  const settled = await Promise.allSettled(answers);
  expect(all.ada.bridges.find(bridge.deviceId)).toBe(device);
  expect(JSON.stringify(settled)).not.toMatch(/outside"|KEY|b3V0c2lkZQ/);
  expect(readFileSync(outside, "utf8")).toBe("outside");
  expect(read(".env")).toBe("KEY=secret");
  expect(readdirSync(folder).toSorted()).toEqual([".env", "note.txt", "way"]);
  rmSync(outside);
});
