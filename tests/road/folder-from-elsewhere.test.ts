import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { decodeJwt } from "jose";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Account } from "../doubles/workspace-service/accounts/account.ts";
import type { Bridge } from "../doubles/workspace-service/bridge/bridge.ts";
import {
  startWorkspaceService,
  type WorkspaceService,
} from "../doubles/workspace-service/workspace-service.ts";
import { RunningProgram } from "../program/running-program.ts";
import { Person } from "./person.ts";

const patience = { timeout: 30_000 };

const verifyIdToken = async (token: string) => ({ uid: String(decodeJwt(token).sub) });

let home: string;
let garden: string;
let service: WorkspaceService;
let program: RunningProgram;
let ada: Person;

beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), "zundra-elsewhere-"));
  garden = join(home, "Garden");
  mkdirSync(garden);
  writeFileSync(join(garden, "beds.txt"), "carrots\n");
  writeFileSync(join(garden, ".env"), "WELL=deep");
  writeFileSync(
    join(garden, "package.json"),
    JSON.stringify({ scripts: { test: "cat beds.txt" } }),
  );
  service = await startWorkspaceService({ verifyIdToken });
  const environment = { HOME: home, ZUNDRA_CLOUD_URL: service.url };
  program = await RunningProgram.start(join(home, ".zundra"), [], environment);
  ada = new Person(program);
  await program.pageIsThere();
});
afterAll(async () => {
  await program.quit();
  await service.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
});

/** The account, and this computer as the service knows it. */
async function atTheService(): Promise<{ account: Account; device: Bridge }> {
  const uid = String(await program.inPage("zundra.identity.status().then(({ user }) => user.uid)"));
  const account = service.account(uid);
  await vi.waitUntil(() => account.bridges.all.length > 0, patience);
  return { account, device: account.bridges.all[0]! };
}

test("a chat elsewhere works in a folder here as far as its owner allows, and everything can be taken back", async () => {
  await program.signIn("Ada");
  await ada.sees("Where should we start?");
  const bridge = "zundra.identity.status().then(({ user }) => zundra.localBridge";
  void program.inPage(`${bridge}.choose(user.uid))`);
  await ada.chooses("Garden");
  // The program asks whether such chats may do more. What it offers first is the folder alone.
  await ada.takesTheFirstOffer();

  const { account, device } = await atTheService();
  account.chats.add({ id: "chat" });
  const names = (await device.request("bridge.fs.list")) as { name: string }[];
  expect(names.map(({ name }) => name).toSorted()).toEqual(["beds.txt", "package.json"]);
  const bed = { path: "peas.txt", data: "cGVhcwo=", expectedHash: null };
  await device.request("bridge.fs.write", bed, { permission: "edit" });
  expect(readFileSync(join(garden, "peas.txt"), "utf8")).toBe("peas\n");
  const task = { argv: ["npm", "test"] };
  await expect(device.request("bridge.exec.run", task)).rejects.toThrow("offline");

  await ada.clicks("Settings");
  await ada.clicks("Let chats on your other devices run commands here");
  await vi.waitUntil(() => device.description.capabilities.includes("exec"), patience);
  expect(await device.request("bridge.exec.run", task)).toMatchObject({
    exitCode: 0,
    output: expect.stringContaining("carrots") as string,
  });
  const write = { name: "device_fs_write", arguments: { path: "~/diary.txt", text: "Rain." } };
  const onDevice = { workspaceId: device.channel, turnId: "turn" };
  await device.request("bridge.device.call", write, onDevice);
  expect(existsSync(join(home, "diary.txt"))).toBe(true);
  await device.request("bridge.device.rollback", { turnIds: ["turn"] }, onDevice);
  expect(existsSync(join(home, "diary.txt"))).toBe(false);

  await ada.clicks("Let chats on your other devices run commands here");
  await vi.waitUntil(() => !device.description.capabilities.includes("exec"), patience);
  await expect(device.request("bridge.exec.run", task)).rejects.toThrow("offline");
  await expect(device.request("bridge.device.call", write, onDevice)).rejects.toThrow("offline");
});

test("who agrees to more without giving a folder is reached, too, and nobody else's yes counts", async () => {
  await program.inPage("zundra.identity.signOut()");
  await program.signIn("Ben");
  const bridge = "zundra.identity.status().then(({ user }) => zundra.localBridge";
  expect(await program.inPage(`${bridge}.consent(user.uid))`)).toBe(false);
  await program.inPage(`${bridge}.setConsent(user.uid, true))`);
  const { device } = await atTheService();
  expect(device.description).toMatchObject({
    mounts: [],
    capabilities: expect.arrayContaining(["device-host-v1"]) as string[],
  });
});
