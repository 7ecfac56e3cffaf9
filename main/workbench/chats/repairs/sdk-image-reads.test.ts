import { linkSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { afterEach, beforeEach, expect, test } from "vitest";
import { SdkImageReads } from "./sdk-image-reads.ts";

const chatId = "00000000-0000-4000-8000-000000000001";
const itemId = "0a0a0a0a-0000-4000-8000-000000000000:3";
const png = Buffer.from("89504e470d0a1a0a00", "hex");
let root: string;
let picture: string;
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "image-reads-")));
  mkdirSync(join(root, "chats", chatId), { recursive: true });
  picture = join(root, "picture.png");
  writeFileSync(picture, png);
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const allow = (path: string) => realpathSync(path);

/** What a chat can show of an image that its agent read, after the image itself is gone. */
function readAndLose(authorize = allow) {
  const reads = new SdkImageReads(root);
  const item: TurnItem = {
    id: itemId,
    type: "dynamicToolCall",
    tool: "view_file",
    status: "completed",
    arguments: { AbsolutePath: pathToFileURL(picture).href },
  };
  const turn = { id: "t", status: "completed", startedAt: "", transport: "sdk", items: [item] };
  const chat = { id: chatId, cwd: root, turns: [turn] } as unknown as ChatRecord;
  reads.rememberSdkImageRead(chat, item, authorize);
  rmSync(picture);
  expect(reads.sdkImageReadSnapshot(chat, join(root, "other.png"), itemId)).toBeUndefined();
  return reads.sdkImageReadSnapshot(chat, "picture.png", itemId);
}

test("an image from a temporary folder can still be shown when it is gone", () => {
  expect(readAndLose()).toEqual({ bytes: png, mimeType: "image/png" });
});

test.each<[string, () => unknown]>([
  ["that the chat may not read", () => readAndLose(() => "/elsewhere")],
  [
    "that is none",
    () => {
      writeFileSync(picture, "text");
      return readAndLose();
    },
  ],
  [
    "that has another name too",
    () => {
      linkSync(picture, join(root, "second.png"));
      return readAndLose();
    },
  ],
])("an image %s is not kept", (_name, read) => {
  expect(read()).toBeUndefined();
});

test("the SDK's own copy is shown when there is no other", () => {
  const session = join(root, "runtime/zundra/sdk/p", chatId, "app-data/brain", itemId.slice(0, 36));
  const uri = join(session, ".tempmediaStorage/media_0a_1b.png");
  mkdirSync(join(session, ".system_generated/logs"), { recursive: true });
  mkdirSync(join(session, ".tempmediaStorage"));
  writeFileSync(uri, png);
  const media = [{ uri, mime_type: "image/png" }];
  const step = { type: "VIEW_FILE", source: "MODEL", status: "DONE", step_index: 3, media };
  writeFileSync(join(session, ".system_generated/logs/transcript.jsonl"), JSON.stringify(step));
  expect(readAndLose(() => "/elsewhere")?.bytes).toEqual(png);
});
