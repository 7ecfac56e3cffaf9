import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { systemClock } from "@zundra/system/clock";
import { decodeJwt } from "jose";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { Device } from "../../main/bridge/sync/device-for-tests.ts";
import type { Account } from "../doubles/workspace-service/accounts/account.ts";
import { fetchWithTestBlobs } from "../../main/network/test-blobs.ts";
import {
  startWorkspaceService,
  type WorkspaceService,
} from "../doubles/workspace-service/workspace-service.ts";
import { RunningProgram } from "../program/running-program.ts";
import { Person } from "./person.ts";

const patience = { timeout: 60_000 };

/** The program has real tokens; that of the other device begins with the account's id. */
const verifyIdToken = async (token: string) => ({
  uid: token.includes("@") ? token.replace(/@.*/, "") : String(decodeJwt(token).sub),
});

let home: string;
let beds: string;
let service: WorkspaceService;
let program: RunningProgram;
let ada: Person;
let account: Account;
let laptop: Device | undefined;

beforeAll(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "zundra-shared-")));
  mkdirSync(join(home, "Garden"));
  beds = join(home, "Garden/beds.txt");
  writeFileSync(beds, "carrots\n");
  service = await startWorkspaceService({ verifyIdToken });
  vi.stubGlobal("fetch", fetchWithTestBlobs(fetch, service.blobs));
  program = await RunningProgram.start(join(home, ".zundra"), [], {
    HOME: home,
    ZUNDRA_CLOUD_URL: service.url,
    ZUNDRA_TEST_BLOBS: JSON.stringify(service.blobs),
  });
  ada = new Person(program);
  await program.pageIsThere();
});
afterAll(async () => {
  await laptop?.bridge.close();
  await program.quit();
  await service.close();
  vi.unstubAllGlobals();
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
});

test("a folder is the same on two devices, and the user says which version of a file counts", async () => {
  await program.signIn("Ada");
  await ada.sees("Where should we start?");
  const uid = String(await program.inPage("zundra.identity.status().then(({ user }) => user.uid)"));
  await ada.clicks("New project");
  await ada.clicks("Local folder");
  await ada.chooses("Garden");
  // The program asks whether such chats may do more. What it offers first is the folder alone.
  await ada.takesTheFirstOffer();
  await ada.clicks("Sync to cloud");
  await ada.clicks("Create");
  account = service.account(uid);
  const workspaceId = await vi.waitFor(() => {
    const shared = account.projects.all.find(({ storageMode }) => storageMode === "cloud");
    expect(shared).toBeDefined();
    return shared!.defaultWorkspaceId;
  }, patience);

  laptop = new Device("laptop", home, { service, clock: systemClock }, uid);
  await laptop.checkOut(workspaceId);
  expect(laptop.read("beds.txt")).toBe("carrots\n");
  laptop.write("peas.txt", "peas\n");
  await laptop.sync();
  const peas = join(home, "Garden/peas.txt");
  await vi.waitFor(() => expect(readFileSync(peas, "utf8")).toBe("peas\n"), patience);

  account.chats.add({ title: "Beds", workspaceId, scope: "folder" });
  await ada.clicks("Beds");
  writeFileSync(beds, "beans\n");
  laptop.write("beds.txt", "onions\n");
  await laptop.sync().catch(() => {});
  await ada.sees("These files changed both on this device and in the workspace.");
  // What appears by itself takes no press in the first moment.
  await sleep(600);
  await ada.clicks("Use the workspace versions");
  await vi.waitFor(() => expect(readFileSync(beds, "utf8")).toBe("onions\n"), patience);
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
