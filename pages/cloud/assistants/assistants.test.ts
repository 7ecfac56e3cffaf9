import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import type { PersonalBotsApi } from "../../workspace/store/assistants/personal-bots-api.ts";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";

const all = serviceForTests();
let computer: CloudComputer;
let api: WorkspaceApi;
let assistants: PersonalBotsApi;
beforeEach(async () => {
  computer = new CloudComputer(all.service);
  await computer.open();
  ({ api } = computer.pages[0]!);
  assistants = api.personalBots as PersonalBotsApi;
  // The page makes sure that the account has one.
  await vi.waitUntil(async () => (await keptNames())?.length === 1);
});
afterEach(() => {
  computer.close();
  vi.unstubAllGlobals();
});

const settings = {
  slug: "mira",
  name: "Mira",
  status: "active",
  roleKind: "specialist",
  avatar: "fox",
  soulMarkdown: "",
  defaultAgent: "zundra",
  defaultEffort: "high",
  budgetPolicy: { maxStage2RunsPerHour: 1, maxDailyCredits: 1 },
} as const;
const keptNames = async () => (await assistants.cachedList())?.map(({ name }) => name);

test("assistants are made, changed and deleted, and this computer keeps the whole list", async () => {
  const made = await assistants.save(settings);
  const changed = await assistants.save({ name: "Mia" }, made);
  expect(await keptNames()).toEqual(["Chief of staff", "Mia"]);
  await expect(assistants.save({ name: "Ann" }, made)).rejects.toMatchObject({ status: 409 });
  await assistants.saveMemory(changed.id, { summary: ` ${"a".repeat(1500)}` });
  expect(await assistants.memories(changed.id)).toMatchObject([{ summary: "a".repeat(1000) }]);
  expect(await assistants.remove(changed.id)).toEqual({ deleted: true });
  expect(await keptNames()).toEqual(["Chief of staff"]);
});

test("the chief of staff comes back even when the service can't restore it", async () => {
  const chief = await assistants.chief();
  await assistants.save({ status: "archived" }, chief);
  all.service.strike({ name: "away", at: "POST /v1/bots/chief" });
  expect(await assistants.chief({ restore: true })).toMatchObject({
    id: chief.id,
    status: "active",
  });
});

test("nobody reaches the assistants of another account", async () => {
  const { uid } = (await api.identity!.status!()).user!;
  await expect(api.personalBotsForAccount!(uid).list!()).resolves.toHaveLength(1);
  await expect(api.personalBotsForAccount!("eve").list!()).rejects.toThrow(
    "Workspace identity changed.",
  );
});

test("an assistant that a newer service writes otherwise hides no other one", async () => {
  await assistants.save(settings);
  all.service.strike({
    name: "altered",
    at: "GET /v1/bots",
    value: (answer) => {
      const { bots } = JSON.parse(answer) as { bots: object[] };
      return JSON.stringify({ bots: [{ ...bots[0], roleKind: "pilot" }, ...bots] });
    },
  });
  expect(await assistants.list()).toMatchObject([{ name: "Chief of staff" }, { name: "Mira" }]);
});
