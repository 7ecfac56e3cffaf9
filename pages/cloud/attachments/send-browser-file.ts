import { sha256 } from "@noble/hashes/sha2.js";
import { AttachmentFileSpec } from "@zundra/protocol/attachments";
import { type ChatAttachment, chatAttachmentSchema } from "@zundra/protocol/records/attachment";
import { isAttachmentAddress } from "@zundra/protocol/signed-addresses";
import { isRecord } from "@zundra/protocol/values";
import { piecesOf, toBase64, toHex } from "../bytes.ts";
import type { WorkspaceCache } from "../cache/workspace-cache.ts";
import { sessionPath } from "../session/acknowledgement.ts";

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
  const digest = await hashOf(blob);
  const file = AttachmentFileSpec.parse({
    id,
    name,
    mimeType: mimeType || "application/octet-stream",
    size,
    sha256: toHex(digest),
  });
  if (!client.isOnline) {
    await (await client.cache).stageAttachment({ ...file, chatId, blob });
    const kind = file.mimeType.startsWith("image/") ? "image" : "file";
    return { id, name, path: `zundra-attachment:${id}`, kind, size };
  }
  const path = `${sessionPath(chatId)}/attachments`;
  const plan = await client.request(path, "POST", { action: "plan", file });
  if (!isRecord(plan) || plan.id !== id) throw new Error("Attachment binding changed");
  if (plan.ready !== true) await upload(client, { plan: plan.upload, file, blob, digest });
  return chatAttachmentSchema.parse(await client.request(path, "POST", { action: "commit", id }));
}

interface Upload {
  plan: unknown;
  file: AttachmentFileSpec;
  blob: Blob;
  digest: Uint8Array;
}

async function upload(
  { uid, blobHostSuffix, signal }: TransferClient,
  { plan, file, blob, digest }: Upload,
): Promise<void> {
  const { url, headers } = isRecord(plan) ? plan : {};
  const checksum = toBase64(digest);
  const sent = { "x-amz-checksum-sha256": checksum, "if-none-match": "*" };
  const expected: Record<string, string> = { ...sent, "content-length": String(file.size) };
  const isExpected =
    isRecord(headers) &&
    Object.keys(headers).length === Object.keys(expected).length &&
    Object.entries(expected).every(([name, value]) => headers[name] === value);
  if (typeof url !== "string" || !isExpected) throw new Error("Invalid signed attachment plan");
  if (!isAttachmentAddress(url, "upload", { ...file, uid, blobHostSuffix })) {
    throw new Error("Unrecognized workspace attachment URL");
  }
  const answer = await fetch(url, {
    method: "PUT",
    // With a type it would send a header that nobody has signed.
    body: blob.slice(0, blob.size, ""),
    headers: sent,
    credentials: "omit",
    redirect: "error",
    signal,
  });
  await answer.body?.cancel();
  const isThereAlready = answer.status === 412;
  if (!answer.ok && !isThereAlready) throw new Error("Attachment upload failed");
}

async function hashOf(blob: Blob): Promise<Uint8Array> {
  const hash = sha256.create();
  for await (const bytes of piecesOf(blob.stream())) hash.update(bytes);
  return hash.digest();
}
