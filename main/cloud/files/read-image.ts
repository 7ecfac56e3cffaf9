import { isAttachmentAddress } from "@zundra/protocol/signed-addresses";
import { safeIntegerSchema, sha256HexSchema } from "@zundra/protocol/schemas";
import { sha256 } from "@zundra/system/sha256";
import * as z from "zod/mini";
import { readAtMost } from "../../network/read-at-most.ts";
import { askForChat, type CloudChat } from "./cloud-chat.ts";

const largestImage = 36 * 1024 * 1024;
const downloadMs = 60_000;
const localPath = /^zundra-local-context:[0-9a-f-]{36}$/;
const imageData = /^data:image\/(?:png|jpeg|gif|webp|avif);base64,/;
const imageType = z.enum(["image/png", "image/jpeg", "image/webp", "image/gif", "image/avif"]);

const recordSchema = z.object({
  mimeType: imageType,
  size: safeIntegerSchema.check(z.lte(largestImage)),
  url: z.string(),
  sha256: sha256HexSchema,
});

/** A picture of a cloud chat as a data address, checked by its hash. */
export async function readCloudImage(chat: CloudChat, reference: string): Promise<string> {
  if (localPath.test(reference)) {
    const data = await askForChat(chat, "/artifacts/image", { path: reference });
    if (typeof data === "string" && imageData.test(data)) return data;
    throw new Error("Image preview unavailable");
  }
  const id = reference.replace(/^zundra-attachment:/, "");
  const answer = await askForChat(chat, `/attachments/${encodeURIComponent(id)}`);
  const { data: image } = recordSchema.safeParse(answer);
  if (!image) throw new Error("This image cannot be previewed inline");
  if (!isAttachmentAddress(image.url, "content", { ...chat, id, sha256: image.sha256 })) {
    throw new Error("Invalid scoped attachment location");
  }
  const signal = AbortSignal.timeout(downloadMs);
  const response = await fetch(image.url, { redirect: "error", signal });
  if (!response.ok || Number(response.headers.get("content-length")) !== image.size) {
    await response.body?.cancel();
    throw new Error("Attachment unavailable");
  }
  const bytes = await readAtMost(response, image.size);
  if (!bytes || sha256(bytes) !== image.sha256) throw new Error("Attachment integrity failed");
  await chat.token();
  return `data:${image.mimeType};base64,${bytes.toString("base64")}`;
}
