import { mkdtemp, realpath, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { sessionDocument } from "@zundra/protocol/session";
import {
  conversationAttachments,
  type ExportOptions,
  writeConversationExport,
} from "../workbench/chats/conversation-export.ts";
import { type CloudChat, readDocument } from "./files/cloud-chat.ts";
import { saveCloudFile } from "./files/save-cloud-file.ts";

const mostBytes = 512 * 1024 * 1024;
/** Our own private files, whoever has attached them. */
const privateNames = ["credentials.json", "replay.json"];

/** A chat of the cloud, in the form of one that is stored here. */
export async function loadCloudConversationExport(chat: CloudChat): Promise<ChatRecord> {
  const answer = await readDocument(chat, "The conversation could not be loaded for export.");
  await chat.token();
  const { chat: summary, turns } = sessionDocument.parse(answer);
  if (summary.id !== chat.chatId) throw new Error("Export scope changed.");
  return { ...summary, turns, threadId: null, cwd: summary.cwd ?? "" } as ChatRecord;
}

export interface CloudExport {
  record: ChatRecord;
  target: string;
  options: ExportOptions;
  /** The bytes of an attachment that only a device has. */
  readLocal: (attachment: ChatAttachment) => Promise<Uint8Array>;
  signal: AbortSignal;
}

/** Writes a chat of the cloud, with the chosen attachments. They lie in a folder of their own until all are there. */
export async function writeCloudConversationExport(
  chat: CloudChat,
  { record, target, options, readLocal, signal }: CloudExport,
): Promise<{ path: string; attachments: number }> {
  const folder = await realpath(await mkdtemp(join(tmpdir(), "zundra-cloud-export-")));
  try {
    const copy = structuredClone(record);
    const { attachmentIds = [] } = options;
    const all = conversationAttachments(copy);
    if (!attachmentIds.every((id) => all.some((attachment) => attachment.id === id))) {
      throw new Error("An export attachment is no longer available.");
    }
    const staged = new Map<string, string>();
    let total = 0;
    for (const [index, attachment] of all.entries()) {
      if (!attachmentIds.includes(attachment.id)) continue;
      signal.throwIfAborted();
      checkRoom(total, attachment.size);
      if (attachment.kind === "folder" || privateNames.includes(attachment.name.toLowerCase())) {
        throw new Error("This attachment cannot be exported.");
      }
      const path = join(folder, `attachment-${index}`);
      if (attachment.path.startsWith("zundra-attachment:")) {
        await saveCloudFile(chat, attachment.path, { choose: () => path, signal });
      } else await writeFile(path, await readLocal(attachment), { flag: "wx", mode: 0o600 });
      const { size } = await stat(path);
      checkRoom(total, size);
      total += size;
      staged.set(attachment.id, path);
    }
    moveAttachments(copy, staged);
    await chat.token();
    signal.throwIfAborted();
    return writeConversationExport(
      copy,
      target,
      options,
      ({ id, path }) => staged.get(id) === path,
    );
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** The same file may be attached to several messages. */
function moveAttachments({ turns }: ChatRecord, places: ReadonlyMap<string, string>): void {
  for (const { attachments } of turns.flatMap(({ items }) => items)) {
    if (!Array.isArray(attachments)) continue;
    for (const attachment of attachments) {
      attachment.path = places.get(attachment.id) ?? attachment.path;
    }
  }
}

function checkRoom(total: number, size: number): void {
  if (!Number.isSafeInteger(size) || size < 0 || total + size > mostBytes) {
    throw new Error("Export attachments exceed the 512 MiB staging limit.");
  }
}
