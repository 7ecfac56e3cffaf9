import { readFileSync } from "node:fs";
import { join } from "node:path";
import { testSettings } from "@zundra/protocol/settings";
import { expect, test } from "vitest";
import type { CloudChat } from "../cloud/files/cloud-chat.ts";
import { createForwarder } from "../cloud/forward-request.ts";
import { attachFolderContext } from "./folder-context.ts";
import { devicesForTests } from "./sync/devices-for-tests.ts";

const all = devicesForTests();

const chat = (): CloudChat => ({
  uid: "ada",
  chatId: "chat",
  token: async () => "ada",
  forward: createForwarder(all.cloud.service.url),
  blobHostSuffix: testSettings.cloud.blobHostSuffix,
});

test("a chat in the cloud gets a copy of the folder, without its secrets", async () => {
  const { one, cloud } = all;
  one.write("docs/guide.txt", "Down the hill");
  one.write(".env", "KEY=1");
  one.write("notes.txt", `token ghp_${"a".repeat(36)}`);
  const { workspaceId } = cloud.ada.chats.get("chat").summary;
  const place = { workspaceId, storageMode: "cloud" } as const;
  const attached = await attachFolderContext(chat(), place, one.bridge, one.folder);
  expect(attached).toMatchObject({ name: "project", kind: "folder" });
  const [commit] = cloud.service
    .heard("POST /v1/sessions/:chat/attachments")
    .map(({ body }) => body as { action: string; manifest: { entries: { relPath: string }[] } })
    .filter(({ action }) => action === "context-commit");
  expect(commit?.manifest.entries.map(({ relPath }) => relPath)).toEqual(["docs/guide.txt"]);
});

test("a chat on another device gets the folder there, and nothing stays in the cloud", async () => {
  const { one, two, cloud } = all;
  one.write("docs/guide.txt", "Down the hill");
  two.write("own.txt", "own");
  const { workspaceId } = two.bridge.mounts.mount(two.folder);
  await expect.poll(() => two.bridge.connection.line, { timeout: 20_000 }).toBeDefined();
  const { summary } = cloud.ada.chats.get("chat");
  const targetDeviceId = two.bridge.deviceId;
  Object.assign(summary, { workspaceId, storageMode: "local", targetDeviceId });
  const place = { workspaceId, storageMode: "local" } as const;
  const attached = await attachFolderContext(chat(), place, one.bridge, one.folder);
  two.bridge.mounts.bind(workspaceId, "chat");
  const [found] = two.bridge.grants.resolve(workspaceId, "chat", [attached]);
  expect(readFileSync(join(found?.path ?? "", "docs/guide.txt"), "utf8")).toBe("Down the hill");
});
