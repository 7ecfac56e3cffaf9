import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { encodeFolderInput } from "@zundra/protocol/attachments";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { sha256 } from "@zundra/system/sha256";
import { expect, onTestFinished, test } from "vitest";
import { AttachmentTransfers } from "./attachment-transfer.ts";
import type { BridgeContext } from "./context.ts";
import { LocalGrants } from "./local-grants.ts";
import { makeOwnFolder } from "./own-folders.ts";

const MiB = 1024 * 1024;

function receiver() {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "zundra-transfer-")));
  let time = 0;
  const stopped = new AbortController().signal;
  const context = { uid: "u", folder, mounts: new Map(), stopped, now: () => time };
  const grants = new LocalGrants(
    context as unknown as BridgeContext,
    () => undefined,
    () => {},
  );
  const transfers = new AttachmentTransfers(context, grants);
  onTestFinished(async () => {
    await transfers.close();
    await grants.close();
    rmSync(folder, { recursive: true });
  });
  const step = (operation: string, params: object = {}, transferId = "t") => {
    const all = { transferId, operation, ...params };
    return transfers.handle({ workspaceId: "ws_device_d", chatId: "chat", params: all });
  };
  const folders = () => readdirSync(folder).filter((name) => name.startsWith("local-context-"));
  const pass = (ms: number) => (time += ms);
  return { folder, grants, step, folders, pass };
}

const base64 = (bytes: string | Uint8Array) => Buffer.from(bytes).toString("base64");

test("a file comes in pieces that may be sent again, and is given once it is whole", async () => {
  const { grants, step, folders } = receiver();
  const announced = { name: "a.AVIF", size: 6, sha256: sha256("abcdef") };
  const put = (offset: number, text: string) => step("write", { offset, data: base64(text) });
  expect(await step("begin", announced)).toEqual({ offset: 0 });
  expect(await put(0, "abc")).toEqual({ offset: 3 });
  expect(await step("begin", announced)).toEqual({ offset: 3 });
  expect(await put(0, "ab")).toEqual({ offset: 3 });
  for (const bad of [put(0, "aX"), put(2, "cd"), put(4, "e"), step("commit")]) {
    await expect(bad).rejects.toThrow("conflict");
  }
  await expect(step("begin", { ...announced, size: 7 })).rejects.toThrow("conflict");
  await expect(put(3, "defg")).rejects.toThrow("scope");
  await put(3, "def");
  const given = (await step("commit")) as ChatAttachment;
  expect(given).toMatchObject({ name: "a.AVIF", kind: "image", size: 6 });
  expect(await step("commit")).toBe(given);
  expect((await grants.read("chat", given.path)).bytes.toString()).toBe("abcdef");
  expect(folders()).toHaveLength(1);
});

test("nothing stays of what is cancelled, too late or not what was announced", async () => {
  const { step, folders, pass } = receiver();
  const announced = { name: "a", size: 1, sha256: sha256("b") };
  const piece = { offset: 0, data: base64("a") };
  await step("begin", announced);
  await step("write", piece);
  await expect(step("commit")).rejects.toThrow("conflict");
  await expect(step("write", piece)).rejects.toThrow("expired");
  await step("begin", announced);
  await step("cancel");
  await step("begin", announced);
  pass(600_001);
  await expect(step("write", piece)).rejects.toThrow("expired");
  expect(folders()).toEqual([]);
});

test.each([
  { name: "../a" },
  { name: "a/b" },
  { name: ".." },
  { name: "" },
  { name: ".env" },
  { size: 0 },
  { size: 64 * MiB + 1 },
  { sha256: "x" },
])("%j is refused before anything is made", async (wrong) => {
  const { step, folders } = receiver();
  const begun = step("begin", { name: "a", size: 1, sha256: sha256("a"), ...wrong });
  await expect(begun).rejects.toThrow("scope");
  expect(folders()).toEqual([]);
});

test("only so much comes at a time", async () => {
  const { step } = receiver();
  const begin = (id: string, size: number) =>
    step("begin", { name: "a", size, sha256: sha256("a") }, id);
  await begin("1", 64 * MiB);
  await begin("2", 1 * MiB);
  await expect(begin("3", 64 * MiB)).rejects.toThrow("unavailable");
  for (const id of "345678") await begin(id, 1);
  await expect(begin("9", 1)).rejects.toThrow("unavailable");
});

const entry = (path: string, text: string) => ({ path, data: base64(text), sha256: sha256(text) });

test("a folder comes as one document, or not at all", async () => {
  const { folder, step, folders } = receiver();
  const send = async (files: ReturnType<typeof entry>[], id: string) => {
    const bytes = encodeFolderInput(files);
    const about = { name: "docs", kind: "folder", size: bytes.length, sha256: sha256(bytes) };
    await step("begin", about, id);
    await step("write", { offset: 0, data: base64(bytes) }, id);
    return (await step("commit", {}, id)) as ChatAttachment;
  };
  // One of them has the name that the document had.
  const given = await send([entry("docs", "1"), entry("a/b.txt", "2")], "1");
  expect(given).toMatchObject({ kind: "folder", reference: { token: "@docs" } });
  const [name = ""] = folders();
  expect(readFileSync(join(folder, name, "a/b.txt"), "utf8")).toBe("2");

  const bad = {
    twice: [entry("a", "1"), entry("a", "1")],
    secret: [entry("a/.env", "1")],
    token: [entry("a", "-----BEGIN PRIVATE KEY-----")],
    outside: [entry("../a", "1")],
    repository: [entry("a/.Git/config", "1")],
    changed: [{ ...entry("a", "1"), sha256: sha256("2") }],
  };
  for (const [id, files] of Object.entries(bad)) {
    await expect(send(files, id)).rejects.toThrow("scope");
  }
  expect(folders()).toEqual([name]);
});

test("the disk isn't filled with attachments, and there is room again once their chat is gone", async () => {
  const { folder, step, folders } = receiver();
  const begin = (id: string) => step("begin", { name: "a", size: 1, sha256: sha256("a") }, id);
  const own = await makeOwnFolder(folder);
  // It takes no room, but counts as what it could become.
  writeFileSync(join(own, "film"), "");
  truncateSync(join(own, "film"), 2048 * MiB);
  await expect(begin("1")).rejects.toThrow("unavailable");
  expect(folders()).toHaveLength(1);
  rmSync(own, { recursive: true });
  expect(await begin("2")).toEqual({ offset: 0 });
});
