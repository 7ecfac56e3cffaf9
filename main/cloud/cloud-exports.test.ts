import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { testSettings } from "@zundra/protocol/settings";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import { fetchWithTestBlobs } from "../network/test-blobs.ts";
import { CloudExports } from "./cloud-exports.ts";
import type { CloudChat } from "./files/cloud-chat.ts";
import { uploadClipboardAttachment } from "./files/upload-attachment.ts";
import { createForwarder } from "./forward-request.ts";

const cloud = serviceForTests();

let folder: string;
let chat: CloudChat;
let exports: CloudExports;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "exports-"));
  vi.stubEnv("TMPDIR", join(folder));
  vi.stubGlobal("fetch", fetchWithTestBlobs(fetch, cloud.service.blobs));
  chat = {
    uid: "ada",
    chatId: "chat",
    token: async () => "ada",
    forward: createForwarder(cloud.service.url),
    blobHostSuffix: testSettings.cloud.blobHostSuffix,
  };
  exports = new CloudExports({
    chatOf: (chatId) => ({ ...chat, chatId }),
    readLocal: async () => Buffer.from("of this device"),
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

const target = () => join(folder, "chat.md");

/** Says something with files, and gives their ids. */
async function sayWith(...names: string[]): Promise<string[]> {
  const attachments = await Promise.all(
    names.map((name) => uploadClipboardAttachment(chat, { name, dataBase64: "Y2xvdWQ=" })),
  );
  const id = "context-local:0a0b0c0d-0000-4000-8000-000000000001";
  const path = id.replace("context-local", "zundra-local-context");
  const ofDevice = { id, name: "device.txt", path, kind: "file" as const, size: 14 };
  const all = [...attachments, ofDevice];
  for (const text of ["First", "Again"]) {
    cloud.ada.chats.send("chat", { text, attachments: all });
    cloud.ada.chats.end("chat");
  }
  return all.map((attachment) => attachment.id);
}

test("a chat of the cloud is exported with its files, wherever they are", async () => {
  const [attached = "", , ofDevice = ""] = await sayWith("cloud.txt", "left.txt");
  const record = await exports.load("chat");
  const chosen = { format: "markdown" as const, attachmentIds: [attached, ofDevice] };
  expect(await exports.write(record, target(), chosen)).toEqual({ path: target(), attachments: 2 });
  expect(readFileSync(target(), "utf8")).toContain("Attachment: left.txt");
  const assets = readdirSync(folder).find((name) => name.includes(".assets-")) ?? "";
  const copies = readdirSync(join(folder, assets)).map((name) =>
    readFileSync(join(folder, assets, name), "utf8"),
  );
  expect(copies).toEqual(["cloud", "of this device"]);
  expect(readdirSync(folder).toSorted()).toEqual([assets, "chat.md"].toSorted());
});

test("an export that fails or is ended leaves nothing behind", async () => {
  const [secret = "", plain = ""] = await sayWith("Credentials.JSON", "plain.txt");
  const record = await exports.load("chat");
  const write = (...attachmentIds: string[]) =>
    exports.write(record, target(), { format: "json", attachmentIds });
  await expect(write(plain, secret)).rejects.toThrow("This attachment cannot be exported.");
  await expect(write("unknown")).rejects.toThrow("An export attachment is no longer available.");
  cloud.service.strike({ name: "slow", at: "GET blob" });
  const late = write(plain);
  late.catch(() => {});
  await exports.stop();
  await expect(late).rejects.toThrow("aborted");
  expect([existsSync(target()), readdirSync(folder)]).toEqual([false, []]);
  // After a quit that failed, others may begin.
  expect(await write(plain)).toMatchObject({ attachments: 1 });
});
