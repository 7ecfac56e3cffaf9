import type { ExtensionsSnapshot } from "@zundra/protocol/records/extensions";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";

const all = serviceForTests();
const server = (name: string, url?: string) => ({
  name,
  enabled: true,
  envKeys: [],
  headerKeys: [],
  oauthConnected: false,
  ...(url && { url }),
});
const maps = "https://maps.example.org";

let computer: CloudComputer;
let here: ReturnType<typeof server>[];
let synchronized: number;
beforeEach(() => {
  computer = new CloudComputer(all.service);
  here = [server("notes"), server("maps", maps)];
  synchronized = 0;
  computer.main.answer({
    "extensions:list": () =>
      ({
        managedMcp: here,
        sharedSkills: [],
        importedSkills: [],
        errors: [],
      }) as unknown as ExtensionsSnapshot,
    "extensions:remove-mcp": (name) => void (here = here.filter((each) => each.name !== name)),
    "extensions:sync-cloud": () => {
      synchronized += 1;
      return { source: "mill", errors: ["The notes stay here."], paths: {} };
    },
  });
  for (const name of ["maps", "weather"]) all.ada.extensions.add({ name, url: maps });
});
afterEach(() => {
  computer.close();
  vi.unstubAllGlobals();
});

test("a server of another device that is saved as it was keeps its token", async () => {
  const headers = { Authorization: "Bearer 1" };
  all.ada.extensions.add({ name: "weather", url: maps, headers });
  const { api } = await computer.open();
  await api!.extensions!.list!();
  await api!.extensions!.addMcp!({ name: "weather", url: maps, preserveHeaders: true });
  expect(all.ada.extensions.servers.get("weather")).toMatchObject({ headers });
});

test("tools of this device and of the account stand in one list, and go where they are", async () => {
  const { api } = await computer.open();
  await vi.waitFor(() => expect(synchronized).toBe(1));
  const names = async () => (await api!.extensions!.list!()).managedMcp.map(({ name }) => name);
  expect(await names()).toEqual(["notes", "maps", "weather"]);
  await api!.extensions!.removeMcp!("maps");
  await api!.extensions!.removeMcp!("weather");
  expect(await names()).toEqual(["notes"]);
  expect([...all.ada.extensions.servers.keys()]).toEqual([]);
  computer.setOnline(false);
  expect(await names()).toEqual(["notes"]);
});

test("tools of another account are told in the list, and aren't a workspace out of step", async () => {
  const refusal = "These local extensions belong to another account. Their files were preserved.";
  computer.main.answer({
    "extensions:sync-cloud": () => {
      synchronized += 1;
      throw new Error(refusal);
    },
  });
  const { api } = await computer.open();
  const told = vi.fn<(event: { type: string }) => void>();
  api!.chats!.onEvent!(told);
  await vi.waitFor(() => expect(synchronized).toBe(1));
  await vi.waitFor(async () => expect((await api!.extensions!.list!()).errors).toEqual([refusal]));
  expect(told.mock.calls.filter(([{ type }]) => type === "workspace-sync-state")).toEqual([]);
});
