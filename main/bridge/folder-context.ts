import { randomUUID } from "node:crypto";
import { createReadStream } from "node:fs";
import { open } from "node:fs/promises";
import { basename } from "node:path";
import type { StorageMode } from "@zundra/protocol/manifest";
import { portableName } from "@zundra/protocol/paths";
import { type ChatAttachment, chatAttachmentSchema } from "@zundra/protocol/records/attachment";
import { isDownloadAddress } from "@zundra/protocol/signed-addresses";
import * as z from "zod/mini";
import { askForChat, type CloudChat } from "../cloud/files/cloud-chat.ts";
import { putObject } from "../cloud/files/put-object.ts";
import { relayAttachmentInput } from "../cloud/files/relay-attachment.ts";
import { BridgeError } from "./context.ts";
import type { LocalBridge } from "./local-bridge.ts";
import { authorizeMount } from "./mount-admission.ts";
import type { ContextFolder, StagedObject } from "./sync/engine/context-folder.ts";

const uploadMs = 180_000;
const folderType = "application/x-zundra-folder-reference";

const refusal = (status: number) => `Context upload failed (HTTP ${status})`;
const askFor = (chat: CloudChat) => (body: object) =>
  askForChat(chat, "/attachments", body, refusal);

const planSchema = z.object({
  revision: z.string(),
  uploads: z.array(
    z.object({
      url: z.string(),
      sha256: z.string(),
      size: z.number(),
      headers: z.record(z.string(), z.string()),
    }),
  ),
});

/** Sentences for what the user can do something about. */
const sentences: Readonly<Record<string, string>> = {
  context_file_too_large: "Reference folder relay supports files up to 32 MiB.",
  workspace_changed_during_sync: "Reference folder changed.",
};

/** Lets a chat of the cloud read a folder: where it is, on the chat's own device, or as a copy in the cloud. */
export async function attachFolderContext(
  chat: CloudChat,
  { workspaceId, storageMode }: { workspaceId: string; storageMode?: StorageMode | undefined },
  bridge: LocalBridge,
  path: string,
): Promise<ChatAttachment> {
  const { mounts } = await bridge.status();
  const mount = mounts.find((one) => one.workspaceId === workspaceId);
  if (storageMode === "local" && !mount) return relay(chat, bridge, path);
  const grant = bridge.grants.folder(workspaceId, chat.chatId, path);
  const isEnough =
    grant.id.startsWith("context-ref:") || mount?.syncPolicy === "local" || storageMode === "local";
  return isEnough ? grant : upload(chat, bridge, path);
}

/** Does `work` with a private copy of what may go along, which is gone afterwards. */
async function withContext<Result>(
  bridge: LocalBridge,
  path: string,
  id: string,
  work: (folder: ContextFolder) => Promise<Result>,
): Promise<Result> {
  const mount = { ...authorizeMount(path), policy: "cloud" as const };
  if (mount.cloudAllowed === false) throw new BridgeError("protected_directory");
  try {
    return await bridge.sync.withStaging((staging) =>
      work({ mount, workspaceId: `ctx_${id}`, staging }),
    );
  } catch (error) {
    const sentence = error instanceof BridgeError ? sentences[error.code] : undefined;
    throw sentence ? new Error(sentence, { cause: error }) : error;
  }
}

const relay = (chat: CloudChat, bridge: LocalBridge, path: string): Promise<ChatAttachment> =>
  withContext(bridge, path, randomUUID(), async (folder) => {
    const { file, size, sha256 } = await bridge.sync.orderOnce("encodeContext", folder);
    const name = portableName(basename(path), "folder");
    const about = { id: randomUUID(), name, mimeType: folderType, size, sha256 };
    return relayAttachmentInput(askFor(chat), {
      file: about,
      open: () => createReadStream(file) as AsyncIterable<Uint8Array>,
      kind: "folder",
    });
  });

async function upload(chat: CloudChat, bridge: LocalBridge, path: string): Promise<ChatAttachment> {
  const ask = askFor(chat);
  const id = randomUUID();
  return withContext(bridge, path, id, async (folder) => {
    const { manifest, objects } = await bridge.sync.orderOnce("packContext", folder);
    const about = { id, name: basename(path), manifest };
    const plan = planSchema.parse(await ask({ action: "context-plan", ...about }));
    const staged = new Map(objects.map((object) => [object.sha256, object]));
    for (const { sha256, size, url, headers } of plan.uploads) {
      const object = staged.get(sha256);
      if (!object) throw new BridgeError("unexpected_upload");
      const isOwn = isDownloadAddress(url, chat) && new URL(url).pathname.includes("/cas/");
      if (!isOwn) throw new Error("invalid_context_upload");
      await chat.token();
      const bytes = await readObject(object, size);
      const isTaken = await putObject({ url, headers, body: () => bytes, timeoutMs: uploadMs });
      if (!isTaken) throw new Error("context_upload_failed");
    }
    const { revision } = plan;
    return chatAttachmentSchema.parse(await ask({ action: "context-commit", revision, ...about }));
  });
}

async function readObject(
  { file: path, offset }: StagedObject,
  size: number,
): Promise<Uint8Array<ArrayBuffer>> {
  const file = await open(path);
  try {
    const bytes = new Uint8Array(size);
    const { bytesRead } = await file.read(bytes, 0, size, offset);
    if (bytesRead !== size) throw new Error("invalid_context_upload");
    return bytes;
  } finally {
    await file.close();
  }
}
