import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { testSettings } from "@zundra/protocol/settings";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { pageCaller } from "../../tests/doubles/page-caller.ts";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import type { LocalBridge } from "../bridge/local-bridge.ts";
import { createForwarder } from "../cloud/forward-request.ts";
import { fetchWithTestBlobs } from "../network/test-blobs.ts";
import { cloudFileOperations } from "./cloud-file-operations.ts";

const cloud = serviceForTests();
const page = pageCaller();
const png = Buffer.from("89504e470d0a1a0a", "hex");

let folder: string;
let desktop: ReturnType<typeof fakeShell>;
let bridge: LocalBridge | undefined;
let operations: ReturnType<typeof cloudFileOperations>;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "picked-"));
  for (const name of ["b.txt", "a.txt"]) writeFileSync(join(folder, name), name);
  vi.stubGlobal("fetch", fetchWithTestBlobs(fetch, cloud.service.blobs));
  desktop = fakeShell();
  bridge = undefined;
  operations = cloudFileOperations({
    shell: desktop.shell,
    cloudChat: (uid, chatId) => ({
      uid,
      chatId,
      token: async () => "ada",
      forward: createForwarder(cloud.service.url),
      blobHostSuffix: testSettings.cloud.blobHostSuffix,
    }),
    bridgeOf: () => bridge,
    bridgeFor: () => bridge!,
    localFile: async (_chatId, file) => (file === "here.txt" ? "/real/here.txt" : undefined),
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  rmSync(folder, { recursive: true });
});

const pick = (path?: string) => operations["zundra:pick-attachments"](page, "ada", "chat", path);
const paste = (content: object) =>
  operations["zundra:upload-content"](page, "ada", "chat", content);
const image = (reference: string) =>
  operations["zundra:attachment-image"](page, "ada", "chat", reference);

const exportFile = (file: string) => operations["zundra:export-file"](page, "ada", "chat", file);
const grant = (...given: unknown[]) => ({ id: "context-local:1", given });

test("picked and pasted files become attachments, in the order of the choice", async () => {
  expect(await pick()).toEqual([]);
  desktop.answers.files = [join(folder, "b.txt"), join(folder, "a.txt")];
  expect(await pick()).toMatchObject([{ name: "b.txt" }, { name: "a.txt" }]);
  expect(await pick(join(folder, "a.txt"))).toMatchObject([{ name: "a.txt" }]);

  await expect(paste({ fromClipboard: true })).rejects.toThrow("Clipboard image unavailable");
  desktop.answers.image = png;
  const pasted = await paste({ fromClipboard: true });
  expect(pasted).toMatchObject({ name: "clipboard.png", kind: "image" });
  expect(await image(pasted.id)).toBe(`data:image/png;base64,${png.toString("base64")}`);
});

test("a file of a chat that works here is shown where it is, any other is saved", async () => {
  expect(await exportFile("here.txt")).toEqual({ canceled: false, path: "/real/here.txt" });
  cloud.ada.chats.get("chat").files.set("there.txt", Buffer.from("there"));
  expect(await exportFile("there.txt")).toEqual({ canceled: true });
  const saved = join(folder, "saved.txt");
  desktop.answers.savePath = saved;
  expect(await exportFile("there.txt")).toEqual({ canceled: false, path: saved });
  expect(desktop.done.revealedFiles).toEqual(["/real/here.txt", saved]);
});

test("nothing leaves this computer for a chat whose folder is here alone", async () => {
  const { workspaceId } = cloud.ada.chats.get("chat").summary;
  const grants = {
    file: grant,
    folder: grant,
    content: grant,
    read: async (_chatId: string, path: string) => {
      if (path.endsWith("mine")) return { bytes: png };
      throw new Error("scope");
    },
  };
  const mounts = [{ workspaceId, syncPolicy: "local" }];
  bridge = { grants, status: async () => ({ mounts }) } as unknown as LocalBridge;
  const path = join(folder, "a.txt");
  expect(await pick(path)).toMatchObject([{ given: [workspaceId, "chat", path] }]);
  expect(await pick(folder)).toMatchObject([{ given: [workspaceId, "chat", folder] }]);
  await paste({ name: "a.txt", dataBase64: "YQ==" });
  expect(await image("zundra-local-context:mine")).toMatch("data:image/png;base64,");
  expect(cloud.service.heard("POST /v1/sessions/:chat/attachments")).toEqual([]);
});
