import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { systemClock } from "@zundra/system/clock";
import { decodeJwt } from "jose";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { Device } from "../../main/bridge/sync/device-for-tests.ts";
import { fetchWithTestBlobs } from "../../main/network/test-blobs.ts";
import type { Account } from "../doubles/workspace-service/accounts/account.ts";
import type { Bridge } from "../doubles/workspace-service/bridge/bridge.ts";
import {
  startWorkspaceService,
  type WorkspaceService,
} from "../doubles/workspace-service/workspace-service.ts";
import { RunningProgram } from "../program/running-program.ts";
import { addFiles } from "../projects/vite-project.ts";
import { Person } from "./person.ts";

const patience = { timeout: 60_000 };
const day = 24 * 3_600_000;

/** The program has real tokens; that of the other device begins with the account's id. */
const verifyIdToken = async (token: string) => ({
  uid: token.includes("@") ? token.replace(/@.*/, "") : String(decodeJwt(token).sub),
});

let home: string;
let garden: string;
let service: WorkspaceService;
let program: RunningProgram;
let ada: Person;
let account: Account;
let laptop: Device | undefined;

async function start(): Promise<void> {
  program = await RunningProgram.start(join(home, ".zundra"), [], {
    HOME: home,
    ZUNDRA_CLOUD_URL: service.url,
    ZUNDRA_TEST_BLOBS: JSON.stringify(service.blobs),
  });
  ada = new Person(program);
  await program.pageIsThere();
}

beforeAll(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "zundra-with-service-")));
  garden = join(home, "Garden");
  addFiles(garden, {
    "beds.txt": "carrots\n",
    ".env": "WELL=deep",
    "package.json": JSON.stringify({ scripts: { test: "cat beds.txt" } }),
  });
  service = await startWorkspaceService({ verifyIdToken });
  vi.stubGlobal("fetch", fetchWithTestBlobs(fetch, service.blobs));
  await start();
});
afterAll(async () => {
  await laptop?.bridge.close();
  await program.quit();
  await service.close();
  vi.unstubAllGlobals();
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
});

async function accountOfPage(): Promise<Account> {
  const uid = await program.inPage("zundra.identity.status().then(({ user }) => user.uid)");
  return service.account(String(uid));
}

const isLaptop = ({ deviceId }: Bridge) => deviceId === laptop?.bridge.deviceId;

/** This computer as the service knows it. */
const thisDevice = (): Promise<Bridge> =>
  vi.waitUntil(() => account.bridges.all.find((device) => !isLaptop(device)), patience);

const read = (name: string) => readFileSync(join(garden, name), "utf8");

/** What the person has done stays for the test after it, as it does in life. */
test("a folder is the same on two devices, also after an end in the middle, and the user says which version of a file counts", async () => {
  await program.signIn("Ada");
  await ada.sees("Where should we start?");
  account = await accountOfPage();
  await ada.clicks("New project");
  await ada.clicks("Local folder");
  await ada.chooses("Garden");
  // The program asks whether such chats may do more. What it offers first is the folder alone.
  await ada.takesTheFirstOffer();
  await ada.clicks("Sync to cloud");
  await ada.clicks("Create");
  const workspaceId = await vi.waitFor(() => {
    const shared = account.projects.all.find(({ storageMode }) => storageMode === "cloud");
    expect(shared).toBeDefined();
    return shared!.defaultWorkspaceId;
  }, patience);

  laptop = new Device("laptop", home, { service, clock: systemClock }, account.uid);
  await laptop.checkOut(workspaceId);
  expect(laptop.read("beds.txt")).toBe("carrots\n");
  laptop.write("peas.txt", "peas\n");
  await laptop.sync();
  await vi.waitFor(() => expect(read("peas.txt")).toBe("peas\n"), patience);

  const seeds = Array.from({ length: 100 }, (_none, index) => `seeds/${index}.txt`);
  addFiles(garden, Object.fromEntries(seeds.map((name) => [name, name])));
  await sleep(300);
  expect(await program.quit()).toBe(0);
  await start();
  await vi.waitFor(async () => {
    await laptop!.sync();
    expect(laptop!.read(seeds.at(-1)!)).toBe(seeds.at(-1));
  }, patience);

  account.chats.add({ title: "Beds", workspaceId, scope: "folder" });
  await ada.clicks("Beds");
  writeFileSync(join(garden, "beds.txt"), "beans\n");
  laptop.write("beds.txt", "onions\n");
  await laptop.sync().catch(() => {});
  await ada.sees("These files changed both on this device and in the workspace.");
  // What appears by itself takes no press in the first moment.
  await sleep(600);
  await ada.clicks("Use the workspace versions");
  await vi.waitFor(() => expect(read("beds.txt")).toBe("onions\n"), patience);
});

test("a project of the cloud gets a folder on this computer", async () => {
  account.projects.add({ name: "Park" });
  mkdirSync(join(home, "Copies"));
  await ada.clicks("Actions for Park");
  await ada.clicks("Open locally");
  await ada.chooses("Copies");
  const copies = () => account.projects.all.flatMap(({ replicas }) => replicas);
  const park = { cwd: join(home, "Copies/Park"), syncPolicy: "cloud" };
  await vi.waitFor(() => expect(copies()).toContainEqual(expect.objectContaining(park)), patience);
});

test("a chat elsewhere works in a folder here as far as its owner allows, and everything can be taken back", async () => {
  const shed = join(home, "Shed");
  addFiles(shed, {
    "tools.txt": "spade\n",
    ".env": "WELL=deep",
    "package.json": JSON.stringify({ scripts: { test: "cat tools.txt" } }),
  });
  void program.inPage(`zundra.localBridge.choose("${account.uid}")`);
  await ada.chooses("Shed");
  const device = await thisDevice();
  const workspaceId = await vi.waitFor(() => {
    const mount = device.description.mounts.find((mount) => JSON.stringify(mount).includes("Shed"));
    expect(mount).toBeDefined();
    return mount!.workspaceId;
  }, patience);
  account.chats.add({ id: "chat" });
  const here = { workspaceId };
  const names = (await device.request("bridge.fs.list", {}, here)) as { name: string }[];
  expect(names.map(({ name }) => name).toSorted()).toEqual(["package.json", "tools.txt"]);
  const rake = { path: "rake.txt", data: "cmFrZQo=", expectedHash: null };
  await device.request("bridge.fs.write", rake, { ...here, permission: "edit" });
  expect(readFileSync(join(shed, "rake.txt"), "utf8")).toBe("rake\n");
  addFiles(shed, { "index.html": '<script src="app.js"></script>', "app.js": "" });
  expect(await program.inPage('zundra.chats.readFile("chat", "rake.txt")')).toMatchObject({
    content: "rake\n",
  });
  const previews = 'zundra.projectPreviews.list({ chatId: "chat" }, [])';
  expect(await program.inPage(previews)).toMatchObject([{ title: "Shed", available: true }]);
  const task = { argv: ["npm", "test"] };
  await expect(device.request("bridge.exec.run", task, here)).rejects.toThrow("offline");

  await ada.clicks("Settings");
  await ada.clicks("Let chats on your other devices run commands here");
  await vi.waitUntil(() => device.description.capabilities.includes("exec"), patience);
  expect(await device.request("bridge.exec.run", task, here)).toMatchObject({
    exitCode: 0,
    output: expect.stringContaining("spade") as string,
  });
  const write = { name: "device_fs_write", arguments: { path: "~/diary.txt", text: "Rain." } };
  const onDevice = { workspaceId: device.channel, turnId: "turn" };
  await device.request("bridge.device.call", write, onDevice);
  expect(existsSync(join(home, "diary.txt"))).toBe(true);
  await device.request("bridge.device.rollback", { turnIds: ["turn"] }, onDevice);
  expect(existsSync(join(home, "diary.txt"))).toBe(false);

  await ada.clicks("Let chats on your other devices run commands here");
  await vi.waitUntil(() => !device.description.capabilities.includes("exec"), patience);
  await expect(device.request("bridge.exec.run", task, here)).rejects.toThrow("offline");
  await expect(device.request("bridge.device.call", write, onDevice)).rejects.toThrow("offline");
  await ada.presses("Escape");
});

test("somebody makes an assistant, gives it a task for tomorrow, reads what came of it, and lets it go", async () => {
  const { assistants, chats } = account;
  await ada.clicks("New mate");
  await ada.sees("A dedicated teammate");
  await ada.types("Fern");
  await ada.presses("Return");
  await ada.clicks("Message Fern…");
  await ada.types("Order seed potatoes tomorrow");
  await ada.presses("Return");
  const fern = await vi.waitFor(() => {
    const made = assistants.list().find(({ name }) => name === "Fern");
    expect(chats.get(made?.primaryChatId ?? "").turns).toHaveLength(1);
    return assistants.get(made!.id);
  }, patience);
  const { primaryChatId } = fern.bot;
  const title = "Order seed potatoes";
  fern.duties.push({ id: "order", kind: "schedule", title, enabled: true });
  chats.say(primaryChatId, "I will, and ask you before I pay.");
  chats.end(primaryChatId);
  await ada.sees("I will, and ask you before I pay.");

  // The next morning.
  service.time.offsetMs = day;
  fern.actions.prepare("gmail.send", { recipient: "farm@example.org", body: "Ten kilos, please." });
  await ada.isAsked("Ten kilos, please.");
  await ada.clicks("Approve and execute");
  await ada.sees("Action completed");
  expect(fern.actions.done).toMatchObject([{ payload: { body: "Ten kilos, please." } }]);

  await ada.clicks("More options");
  await ada.clicks("Delete");
  await ada.clicks("Delete");
  await ada.seesNoMore("Fern");
  expect(assistants.list(true).map(({ roleKind }) => roleKind)).toEqual(["chief-of-staff"]);
});

test("who agrees to more without giving a folder is reached, too, and nobody else's yes counts", async () => {
  await program.inPage("zundra.identity.signOut()");
  await program.signIn("Ben");
  account = await accountOfPage();
  const { uid } = account;
  expect(await program.inPage(`zundra.localBridge.consent("${uid}")`)).toBe(false);
  await program.inPage(`zundra.localBridge.setConsent("${uid}", true)`);
  expect((await thisDevice()).description).toMatchObject({
    mounts: [],
    capabilities: expect.arrayContaining(["device-host-v1"]) as string[],
  });
});
