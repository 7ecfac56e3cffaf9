import { beforeEach, expect, test } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { addDrawn } from "../../tests/doubles/drawn-window.ts";
import { pageCaller } from "../../tests/doubles/page-caller.ts";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import { createUploadIdentity } from "../cloud/account-token.ts";
import { createForwarder } from "../cloud/forward-request.ts";
import { OpenWindows } from "../open-windows.ts";
import { cloudOperations } from "./cloud-operations.ts";

const cloud = serviceForTests();
const assistant = `botchat_${"a".repeat(32)}`;
const run = `botrun_${"b".repeat(32)}`;
const changed = "Workspace identity changed.";

let account: string | undefined;
let windows: OpenWindows;
let operations: ReturnType<typeof cloudOperations>;
const shell = fakeShell();
const page = pageCaller();
const opened: object[] = [];
const deleted: string[][] = [];

beforeEach(() => {
  account = "ada";
  windows = new OpenWindows();
  opened.length = 0;
  operations = cloudOperations({
    account: () => account,
    uploadIdentity: createUploadIdentity({
      account: () => account,
      refreshIdToken: async () => account ?? null,
    }),
    forward: createForwarder(cloud.service.url),
    chatDeleted: (...chat) => deleted.push(chat),
    windows,
    createWindow: async (request) => opened.push(request),
  });
});

const ask = (path: string) =>
  operations["zundra:workspace-request"](page, "ada", path, "GET", undefined, null);

test("what the service answers to one account doesn't reach the next one's page", async () => {
  expect(await ask("/v1/sessions/chat")).toMatchObject({ status: 200 });
  const release = cloud.service.hold("get");
  const late = ask("/v1/sessions/chat");
  await expect.poll(() => cloud.service.heard("GET /v1/sessions/:chat").length).toBe(2);
  account = "bob";
  release();
  await expect(late).rejects.toThrow(changed);
  await expect(ask("/v1/sessions")).rejects.toThrow(changed);
  expect(cloud.service.heard("GET /v1/sessions")).toEqual([]);
});

test("a chat that was deleted there, here or by another device, is forgotten here", async () => {
  const request = operations["zundra:workspace-request"];
  await request(page, "ada", "/v1/sessions/chat", "DELETE", undefined, null);
  expect(deleted.splice(0)).toEqual([["ada", "chat"]]);
  await ask("/v1/sessions?cursor=");
  expect(deleted).toEqual([["ada", "chat"]]);
});

test("a window opens on an account's own chats alone, and an assistant's comes forward", async () => {
  const open = async (id: string | undefined, isAssistant = false) =>
    operations["zundra:workspace-window"](page, "ada", id, isAssistant);
  await open("chat");
  await open(undefined);
  await expect(open("unknown")).rejects.toThrow("Workspace chat unavailable.");
  await expect(open("chat", true)).rejects.toThrow("Invalid assistant chat.");
  expect(opened.splice(0)).toEqual([{ account: "ada", chatId: "chat" }, { account: "ada" }]);

  cloud.ada.chats.add({ id: assistant });
  const window = shell.openWindow();
  const known = addDrawn(windows, { window, account: "ada", chatId: assistant });
  operations["zundra:workspace-selection"]({ ...page, window: known }, "ada", run, undefined);
  await open(assistant, true);
  expect([opened, known.chatId]).toEqual([[], run]);
  expect(window.contents.sent).toContainEqual({
    channel: "app:deep-link",
    payload: [{ kind: "chat", chatId: assistant }],
  });
});

test("only the account that a window is for says which chat it shows", () => {
  const window = shell.openWindow();
  const ofBob = windows.add({ window, account: "bob", chatId: "bobs" });
  const shown = shell.openWindow();
  const ofProgram = windows.add({ window: shown });
  const select = operations["zundra:workspace-selection"];
  for (const open of [ofBob, ofProgram]) {
    select({ ...page, window: open }, "ada", "chat", "T".repeat(200));
    select({ ...page, window: open }, "bob", "other", "Other");
    select({ ...page, window: open }, "ada", "../chat", "Other");
  }
  expect([ofBob.chatId, ofProgram.chatId]).toEqual(["bobs", "chat"]);
  expect(shown.title).toBe(`${"T".repeat(160)} — Zundra`);
});
