import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { beforeEach, expect, test } from "vitest";
import { CloudDevice } from "../../../tests/doubles/cloud-device.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import { createBotsClient } from "./assistants-client.ts";

const all = serviceForTests();
let kept: string[];
let client: ReturnType<typeof createBotsClient>;
beforeEach(() => {
  const device = new CloudDevice(all.service);
  kept = [];
  client = createBotsClient({
    async request(path, method = "GET", body?: unknown, key?: string) {
      const { status, data } = await device.request(path, method, body, key);
      if (status >= 400) throw new Error(String(status));
      return data;
    },
    uid: () => "ada",
    cache: {
      write: async (list) => void (kept = list.map(({ name }) => name)),
      upsert: async ({ name }) => void kept.push(name),
      remove: () => Promise.reject(new Error("The disk is full.")),
    },
  });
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

test("assistants are made, changed and deleted, and a list that can't be kept stops nothing", async () => {
  const made = await client.save(settings);
  const changed = await client.save({ name: "Mia" }, made);
  expect(kept).toEqual(["Mira", "Mia"]);
  await expect(client.save({ name: "Ann" }, made)).rejects.toThrow("409");
  await client.saveMemory(changed.id, { summary: ` ${"a".repeat(1500)}` });
  expect(await client.memories(changed.id)).toMatchObject([{ summary: "a".repeat(1000) }]);
  expect(await client.remove(changed.id)).toEqual({ deleted: true });
  expect(await client.list()).toEqual([]);
});

test("the chief of staff comes back even when the service can't restore it", async () => {
  const chief = await client.chief();
  await client.save({ status: "archived" }, chief);
  all.service.strike({ name: "away", at: "POST /v1/bots/chief" });
  const restored: PersonalBot = await client.chief({ restore: true });
  expect(restored).toMatchObject({ id: chief.id, status: "active" });
});
