import type { IdentityUser } from "@zundra/protocol/records/identity";
import { beforeEach, expect, test } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { pageCaller } from "../../tests/doubles/page-caller.ts";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import { createForwarder } from "../cloud/forward-request.ts";
import type { ChatStore } from "../workbench/chats/chat-store.ts";
import { deviceHistoryOperations } from "./device-history-operations.ts";

const cloud = serviceForTests();
const page = pageCaller();
const at = "2026-01-01T10:00:00.000Z";
const chat = {
  id: "c1",
  title: "Harbour",
  status: "idle",
  createdAt: at,
  updatedAt: at,
  turns: [
    {
      status: "completed",
      startedAt: at,
      items: [{ id: "a", type: "userMessage", text: "Where?" }],
    },
  ],
};

let user: IdentityUser | undefined;
let desktop: ReturnType<typeof fakeShell>;
let operations: ReturnType<typeof deviceHistoryOperations>;
beforeEach(() => {
  user = { uid: "ada", displayName: "Ada" } as IdentityUser;
  desktop = fakeShell();
  operations = deviceHistoryOperations({
    store: {
      open: async () => structuredClone(chat),
      summaries: () => [chat, { ...chat, id: "c2", status: "running" }],
    } as unknown as ChatStore,
    dialogs: desktop.shell.dialogs,
    user: () => user,
    uploadIdentity: (uid) => async () => uid,
    forward: createForwarder(cloud.service.url),
  });
});

const copy = () => operations["zundra:import-device-chat"](page, "c1");

test("nothing of this device's chats is told or copied unless the user says yes", async () => {
  expect(await operations["zundra:device-history"](page)).toEqual([]);
  expect(await copy()).toBeNull();
  expect(cloud.service.heard()).toEqual([]);
  desktop.answers.button = 1;
  expect(await operations["zundra:device-history"](page)).toEqual([
    { id: "c1", title: "Harbour", updatedAt: at },
  ]);
  const copied = (await copy()) ?? "";
  expect(cloud.ada.chats.get(copied)).toMatchObject({ title: "Harbour" });
  expect(await copy()).toBe(copied);
});

test("a chat or an account that changes while the user is asked ends the copy", async () => {
  desktop.shell.dialogs.showMessage = async () => {
    user = { uid: "bob", displayName: "Bob" } as IdentityUser;
    return 1;
  };
  await expect(copy()).rejects.toThrow("The conversation or account changed.");
  cloud.service.strike({ name: "away", at: "POST /v1/workspace/import-history" });
  desktop.shell.dialogs.showMessage = async () => 1;
  await expect(copy()).rejects.toThrow("The conversation could not be copied.");
});
