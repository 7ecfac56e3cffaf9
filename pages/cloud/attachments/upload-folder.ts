import { casManifest } from "@zundra/protocol/manifest";
import { type ChatAttachment, chatAttachmentSchema } from "@zundra/protocol/records/attachment";
import { isDownloadAddress } from "@zundra/protocol/signed-addresses";
import * as z from "zod/mini";
import { sessionPath } from "../session/acknowledgement.ts";
import type { FolderEntry } from "./folder-entries.ts";
import { packFolder } from "./pack-folder.ts";
import { areUploadHeaders, putObject } from "./put-object.ts";
import type { TransferClient } from "./send-browser-file.ts";
import { readAnswer } from "../read-answer.ts";

const planSchema = z.looseObject({
  revision: z.string(),
  uploads: z.array(
    z.looseObject({ sha256: z.string(), size: z.number(), url: z.string(), headers: z.unknown() }),
  ),
});

/** Stores a copy of a folder with a chat, which may only read it. */
export async function uploadBrowserContext(
  client: Pick<TransferClient, "uid" | "signal" | "blobHostSuffix" | "request">,
  chatId: string,
  name: string,
  found: AsyncIterable<FolderEntry> | Iterable<FolderEntry>,
): Promise<ChatAttachment> {
  const { signal } = client;
  const id = crypto.randomUUID();
  const { entries, packs, objects } = await packFolder(found);
  signal.throwIfAborted();
  const manifest = casManifest.parse({
    formatVersion: 3,
    workspaceId: `ctx_${id}`,
    baseRevision: null,
    entries,
    packs,
  });
  const ask = (action: string, fields: object = {}) =>
    client.request(`${sessionPath(chatId)}/attachments`, "POST", {
      action,
      id,
      name,
      manifest,
      ...fields,
    });
  const { revision, uploads } = readAnswer(planSchema, await ask("context-plan"));
  for (const { url, headers, sha256, size } of uploads) {
    const blob = objects.get(sha256);
    const isPlanned =
      blob?.size === size &&
      areUploadHeaders(headers, { sha256, size }) &&
      isDownloadAddress(url, client) &&
      new URL(url).pathname.includes("/cas/");
    if (!isPlanned) throw new Error("Invalid reference upload plan");
    const isTaken = await putObject({ url, blob, sha256, signal });
    if (!isTaken) throw new Error("Reference upload failed.");
  }
  return readAnswer(chatAttachmentSchema, await ask("context-commit", { revision }));
}
