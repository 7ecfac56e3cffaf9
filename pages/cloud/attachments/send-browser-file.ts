import { sha256 } from "@noble/hashes/sha2.js";
import { AttachmentFileSpec } from "@zundra/protocol/attachments";
import { portableName } from "@zundra/protocol/paths";
import { type ChatAttachment, chatAttachmentSchema } from "@zundra/protocol/records/attachment";
import { isAttachmentAddress } from "@zundra/protocol/signed-addresses";
import { isRecord } from "@zundra/protocol/values";
import { piecesOf, toHex } from "../bytes.ts";
import type { WorkspaceCache } from "../cache/workspace-cache.ts";
import { sessionPath } from "../session/acknowledgement.ts";
import { areUploadHeaders, putObject } from "./put-object.ts";
import { readAnswer } from "../read-answer.ts";

/** What a transfer needs of the session client. */
export interface TransferClient {
  uid: string;
  cache: Promise<WorkspaceCache>;
  isOnline: boolean;
  signal: AbortSignal;
  blobHostSuffix: string;
  request: (path: string, method?: string, body?: unknown) => Promise<unknown>;
}

interface BrowserFile {
  chatId: string;
  name: string;
  mimeType?: string;
  blob: Blob;
  /** A new one unless given. */
  id?: string;
}

const maxSize = 512 * 1024 * 1024;

/** Stores a file with a chat, or keeps it here until its message can go out. */
export async function sendBrowserFile(
  client: TransferClient,
  { chatId, name, mimeType, blob, id = crypto.randomUUID() }: BrowserFile,
): Promise<ChatAttachment> {
  const { size } = blob;
  if (size < 1 || size > maxSize) throw new Error("Choose a file up to 512 MiB");
  const file = AttachmentFileSpec.parse({
    id,
    name: portableName(name, "file"),
    mimeType: mimeType || "application/octet-stream",
    size,
    sha256: await hashOf(blob),
  });
  if (!client.isOnline) {
    await (await client.cache).stageAttachment({ ...file, chatId, blob });
    const kind = file.mimeType.startsWith("image/") ? "image" : "file";
    return { id, name: file.name, path: `zundra-attachment:${id}`, kind, size };
  }
  const path = `${sessionPath(chatId)}/attachments`;
  const plan = await client.request(path, "POST", { action: "plan", file });
  if (!isRecord(plan) || plan.id !== id) throw new Error("Attachment binding changed");
  if (plan.ready !== true) await upload(client, plan.upload, file, blob);
  return readAnswer(
    chatAttachmentSchema,
    await client.request(path, "POST", { action: "commit", id }),
  );
}

async function upload(
  { uid, blobHostSuffix, signal }: TransferClient,
  plan: unknown,
  file: AttachmentFileSpec,
  blob: Blob,
): Promise<void> {
  const { url, headers } = isRecord(plan) ? plan : {};
  if (typeof url !== "string" || !areUploadHeaders(headers, file)) {
    throw new Error("Invalid signed attachment plan");
  }
  if (!isAttachmentAddress(url, "upload", { ...file, uid, blobHostSuffix })) {
    throw new Error("Unrecognized workspace attachment URL");
  }
  const isTaken = await putObject({ url, blob, sha256: file.sha256, signal });
  if (!isTaken) throw new Error("Attachment upload failed");
}

async function hashOf(blob: Blob): Promise<string> {
  const hash = sha256.create();
  for await (const bytes of piecesOf(blob.stream())) hash.update(bytes);
  return toHex(hash.digest());
}
