import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { sha256 } from "@zundra/system/sha256";
import { afterEach, beforeEach, expect, type Mock, test, vi } from "vitest";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import { testSettings } from "@zundra/protocol/settings";
import { fetchWithTestBlobs } from "../../network/test-blobs.ts";
import { createForwarder } from "../forward-request.ts";
import type { CloudChat } from "./cloud-chat.ts";
import { readCloudImage } from "./read-image.ts";
import { relayAttachmentInput } from "./relay-attachment.ts";
import { saveCloudFile } from "./save-cloud-file.ts";
import { uploadChosenAttachment, uploadClipboardAttachment } from "./upload-attachment.ts";

const cloud = serviceForTests();
const MiB = 1024 * 1024;
const png = Buffer.from("89504e470d0a1a0a", "hex");

let folder: string;
let chat: CloudChat;
let account: string;
let fetched: Mock<typeof fetch>;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "cloud-files-"));
  fetched = vi.fn<typeof fetch>(fetchWithTestBlobs(fetch, cloud.service.blobs));
  vi.stubGlobal("fetch", fetched);
  account = "ada";
  chat = {
    uid: "ada",
    chatId: "chat",
    token: async () => {
      if (account !== "ada") throw new Error("Workspace identity changed.");
      return account;
    },
    forward: createForwarder(cloud.service.url),
    blobHostSuffix: testSettings.cloud.blobHostSuffix,
  };
});
afterEach(() => {
  vi.unstubAllGlobals();
  rmSync(folder, { recursive: true });
});

function write(name: string, bytes: string | Buffer): string {
  writeFileSync(join(folder, name), bytes);
  return join(folder, name);
}

const target = () => join(folder, "saved");
const save = (file: string, choose = target) => saveCloudFile(chat, file, { choose });
/** How often bytes came from the blob store. */
const downloads = () =>
  fetched.mock.calls.filter(([address, init]) => {
    const isBlob = typeof address === "string" && address.startsWith("https:");
    return isBlob && init?.method === undefined;
  }).length;

test("a picked file goes up, and comes back from the cloud as it was", async () => {
  const bytes = Buffer.alloc(300_000, "0123456789");
  const attachment = await uploadChosenAttachment(chat, write("Re: notes?.txt", bytes));
  // Other systems have no such names.
  expect(attachment).toMatchObject({ name: "Re notes .txt", kind: "file", size: bytes.length });
  const reveal = vi.fn<(path: string) => void>();
  const file = attachment.path;
  expect(await saveCloudFile(chat, file, { choose: target, reveal })).toEqual({
    canceled: false,
    path: target(),
  });
  expect(readFileSync(target()).equals(bytes)).toBe(true);
  expect(reveal).toHaveBeenCalledWith(target());
  expect(readdirSync(folder).toSorted()).toEqual(["Re: notes?.txt", "saved"]);
});

test.each([
  ["", "The attachment must be a file of up to 512 MiB"],
  ["folder", "The attachment must be a file of up to 512 MiB"],
  ["link", "Choose a regular file"],
])("what is no file with content isn't sent: %j", async (kind, problem) => {
  const path = join(folder, "chosen");
  if (kind === "folder") mkdirSync(path);
  else if (kind === "link") symlinkSync(write("file", "text"), path);
  else writeFileSync(path, "");
  await expect(uploadChosenAttachment(chat, path)).rejects.toThrow(problem);
  expect(cloud.service.heard()).toEqual([]);
});

const paste = (dataBase64: string) =>
  uploadClipboardAttachment(chat, { name: "a.png", dataBase64 });

test("pasted content is sent only as it was encoded, and an object that is there counts", async () => {
  await expect(paste("YQ")).rejects.toThrow("Invalid attachment contents");
  cloud.service.strike({ name: "refuses", value: "412 there", at: "PUT blob", times: 1 });
  // The service knows better whether it has the bytes.
  await expect(paste("YQ==")).rejects.toThrow("(HTTP 409)");
  account = "bob";
  await expect(paste("YQ==")).rejects.toThrow("Workspace identity changed.");
});

test("a picture is shown when its bytes are the ones that were stored", async () => {
  const dataBase64 = png.toString("base64");
  const image = await uploadClipboardAttachment(chat, { name: "a.png", dataBase64 });
  expect(await readCloudImage(chat, image.id)).toBe(`data:image/png;base64,${dataBase64}`);
  cloud.service.strike({ name: "nonsense", at: "GET blob", times: 1 });
  await expect(readCloudImage(chat, image.id)).rejects.toThrow("Attachment integrity failed");
  const text = await uploadChosenAttachment(chat, write("a.txt", "text"));
  await expect(readCloudImage(chat, text.id)).rejects.toThrow(
    "This image cannot be previewed inline",
  );
});

test("a line that breaks on the way there and back costs a moment", async () => {
  const bytes = Buffer.alloc(3 * MiB, "0123456789");
  cloud.service.strike({ name: "lineCut", at: "PUT blob" }, { name: "answerLost", at: "GET blob" });
  const { path } = await uploadChosenAttachment(chat, write("notes.txt", bytes));
  await save(path);
  expect(readFileSync(target()).equals(bytes)).toBe(true);
});

test("a file is put together from wherever its parts are, each fetched once", async () => {
  const { files, packed } = cloud.ada.chats.get("chat");
  const large = Buffer.concat([Buffer.alloc(24 * MiB, "a"), Buffer.from("end")]);
  const all = { "empty.txt": "", "small.txt": "small", "packed.txt": "packed" };
  for (const [name, text] of Object.entries(all)) files.set(name, Buffer.from(text));
  files.set("large.bin", large);
  packed.set("packed.txt", "gzip");
  for (const [name, bytes] of files) {
    await save(name);
    expect([name, sha256(readFileSync(target()))]).toEqual([name, sha256(bytes)]);
  }
  // One for the archive; three of the large file's four parts are the same.
  expect(downloads()).toBe(3);
  expect(readdirSync(folder)).toEqual(["saved"]);
});

test("what comes damaged, or meets a changed place, leaves the place as it is", async () => {
  const { files } = cloud.ada.chats.get("chat");
  files.set("a.bin", Buffer.alloc(100_000, "a"));
  write("saved", "old");
  cloud.service.strike({ name: "nonsense", at: "GET blob", times: 1 });
  await expect(save("a.bin")).rejects.toThrow("Download integrity failed");
  cloud.service.strike({ name: "refuses", value: 403, at: "GET blob", times: 1 });
  await expect(save("a.bin")).rejects.toThrow("Incomplete download");
  expect(readFileSync(target(), "utf8")).toBe("old");

  rmSync(target());
  let asks = 0;
  const { token } = chat;
  // Somebody puts a file there while ours is on its way.
  chat.token = () => {
    if ((asks += 1) === 3) write("saved", "theirs");
    return token();
  };
  await expect(save("a.bin")).rejects.toThrow("The export destination changed");
  expect(readFileSync(target(), "utf8")).toBe("theirs");
  await expect(save("a.bin", () => folder)).rejects.toThrow("Choose a regular destination file");
  expect(readdirSync(folder)).toEqual(["saved"]);
});

test("nothing is asked for once the user doesn't want the file", async () => {
  cloud.ada.chats.get("chat").files.set("a.bin", Buffer.alloc(100_000));
  expect(await saveCloudFile(chat, "a.bin", { choose: () => undefined })).toEqual({
    canceled: true,
  });
  expect([existsSync(target()), downloads()]).toEqual([false, 0]);
});

const uuid = "0a0b0c0d-0000-4000-8000-000000000001";
const relayed = (size: number) => ({
  file: { id: uuid, name: "a.bin", mimeType: "text/plain", size, sha256: sha256("") },
  open: () => Buffer.alloc(size),
});

/** A device that takes what comes, and loses `lost` bytes of it. */
function device(lost = 0) {
  const steps: string[] = [];
  let offset = -lost;
  const request = async ({ transfer }: { transfer: object }): Promise<unknown> => {
    const { operation, data = "" } = transfer as { operation: string; data?: string };
    steps.push(operation);
    if (operation === "begin") return { offset: 0 };
    if (operation === "write") return { offset: (offset += Buffer.from(data, "base64").length) };
    const [id, path] = [`context-local:${uuid}`, `zundra-local-context:${uuid}`];
    return { id, path, name: "a.bin", kind: "file", size: offset };
  };
  return { steps, request };
}

test("an attachment for another device goes there in pieces, up to 64 MiB", async () => {
  const { steps, request } = device();
  expect(await relayAttachmentInput(request, relayed(64 * MiB))).toMatchObject({ size: 64 * MiB });
  expect(steps.filter((step) => step === "write")).toHaveLength(128);
  const none = device();
  await expect(relayAttachmentInput(none.request, relayed(64 * MiB + 1))).rejects.toThrow(
    "Choose a local-device attachment up to 64 MiB",
  );
  expect(none.steps).toEqual([]);
  const forgetful = device(1);
  await expect(relayAttachmentInput(forgetful.request, relayed(10))).rejects.toThrow(
    "Incomplete attachment transfer",
  );
  expect(forgetful.steps).toEqual(["begin", "write", "cancel"]);
});
