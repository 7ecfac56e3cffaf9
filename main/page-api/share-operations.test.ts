import type { ChatRecord } from "@zundra/protocol/records/chat";
import { expect, test } from "vitest";
import { pageCaller } from "../../tests/doubles/page-caller.ts";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import { createForwarder } from "../cloud/forward-request.ts";
import { shareOperations } from "./share-operations.ts";

const cloud = serviceForTests();
const page = pageCaller();
const at = "2026-01-01T10:00:00.000Z";
const chat = {
  id: "c1",
  title: "Harbour",
  createdAt: at,
  turns: ["Where?", "When?"].map((text, index) => ({
    id: `t${index}`,
    status: "completed",
    startedAt: at,
    items: [{ id: "a", type: "userMessage", text }],
  })),
} as unknown as ChatRecord;

function open(account: () => string | undefined = () => "ada") {
  const operations = shareOperations({
    store: { open: async () => chat },
    account,
    uploadIdentity: (uid) => async () => {
      if (account() !== uid) throw new Error("Workspace identity changed.");
      return uid;
    },
    forward: createForwarder(cloud.service.url),
    isAvailable: () => false,
    resolveFile: () => undefined,
  });
  return {
    options: () => operations["chats:share-options"](page, "c1"),
    publish: (settings: object, existing?: string) =>
      operations["chats:share-publish"](page, "c1", { kind: "c", ...settings }, existing),
  };
}

test("a chat of this computer is shared, changed and found again without its id", async () => {
  const { options, publish } = open();
  const share = await publish({ turnIds: ["t0"], allowFork: true });
  const changed = await publish({ turnIds: ["t1"], expectedGeneration: 1 }, share.id);
  expect(await options()).toMatchObject({
    turns: [{ label: "Where?" }, { label: "When?" }],
    shares: [{ id: share.id, generation: 2 }],
  });
  expect(changed.id).toBe(share.id);
  const kept = JSON.stringify(cloud.ada.world.shares.get(share.id)?.content);
  expect(kept).toContain("When?");
  expect(kept).not.toMatch(/Where|c1/);
  await expect(publish({ expectedGeneration: 1 }, share.id)).rejects.toThrow(
    "The share could not be published.",
  );
});

test("nothing is told or shared for another account, or for none", async () => {
  await expect(open(() => undefined).options()).rejects.toThrow("Sign in before sharing.");
  const accounts = ["ada", "ada", "eve"];
  const { publish } = open(() => accounts.shift() ?? "eve");
  await expect(publish({})).rejects.toThrow("Workspace identity changed.");
  expect(cloud.service.heard()).toEqual([]);
  cloud.service.strike({ name: "away", at: "GET /v1/shares" });
  await expect(open().options()).rejects.toThrow("Share options could not be loaded.");
});
