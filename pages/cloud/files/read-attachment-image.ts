import { sha256 } from "@noble/hashes/sha2.js";
import { isAttachmentAddress } from "@zundra/protocol/signed-addresses";
import { safeIntegerSchema, sha256HexSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import type { TransferClient } from "../attachments/send-browser-file.ts";
import { toBase64, toHex } from "../bytes.ts";
import { sessionPath } from "../session/acknowledgement.ts";

const imageType = z.enum(["image/png", "image/jpeg", "image/gif", "image/webp", "image/avif"]);

const imageSchema = z.object({
  mimeType: imageType,
  size: safeIntegerSchema.check(z.lte(36 * 1024 * 1024)),
  url: z.string(),
  sha256: sha256HexSchema,
});

/** A picture that was attached while there was no network, and is only here. */
export async function readStagedImage(
  { cache }: Pick<TransferClient, "cache">,
  chatId: string,
  id: string,
): Promise<string | undefined> {
  const staged = await (await cache).stagedAttachment(id);
  const { data: type } = imageType.safeParse(staged?.mimeType);
  if (!staged || staged.chatId !== chatId || !type) return undefined;
  return dataAddress(type, new Uint8Array(await staged.blob.arrayBuffer()));
}

/** An attached picture as a data address, checked by its hash. */
export async function readAttachmentImage(
  client: TransferClient,
  chatId: string,
  id: string,
): Promise<string> {
  const path = `${sessionPath(chatId)}/attachments/${encodeURIComponent(id)}`;
  const { data: image } = imageSchema.safeParse(await client.request(path));
  if (!image) throw new Error("Image preview unavailable");
  const { uid, blobHostSuffix, signal } = client;
  const file = { uid, blobHostSuffix, id, sha256: image.sha256 };
  if (!isAttachmentAddress(image.url, "content", file)) {
    throw new Error("Unrecognized workspace attachment URL");
  }
  const answer = await fetch(image.url, { credentials: "omit", redirect: "error", signal });
  if (!answer.ok || Number(answer.headers.get("content-length")) !== image.size) {
    await answer.body?.cancel();
    throw new Error("Image preview unavailable");
  }
  const bytes = new Uint8Array(await answer.arrayBuffer());
  if (bytes.length !== image.size || toHex(sha256(bytes)) !== image.sha256) {
    throw new Error("Image integrity failed");
  }
  return dataAddress(image.mimeType, bytes);
}

const dataAddress = (type: string, bytes: Uint8Array) => `data:${type};base64,${toBase64(bytes)}`;
