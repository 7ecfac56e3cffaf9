import { AttachmentFileSpec } from "@zundra/protocol/attachments";
import { casManifest, type CasManifest } from "@zundra/protocol/manifest";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { recordIdSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import type { Chat } from "../chats/chat.ts";
import { Refusal, WrongRequest } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";
import { sha256 } from "./blob-store.ts";
import type { AccountFiles } from "./account-files.ts";
import { objectsOf } from "./manifest-objects.ts";

interface Stored {
  file: AttachmentFileSpec;
  /** Where its bytes lie, also once the chat has moved to another workspace. */
  place: string;
  /** Known once everything is there. */
  attachment?: ChatAttachment;
}

const maximumFolderBytes = 100 * 1024 * 1024;

/** What users have attached to an account's chats. */
export class Attachments {
  /** By chat and id: the same file may be in several chats. */
  readonly #stored = new Map<string, Stored>();
  readonly #folders = new Map<string, ChatAttachment>();
  readonly #files: AccountFiles;

  constructor(files: AccountFiles) {
    this.#files = files;
  }

  plan({ id: chatId, summary }: Chat, file: AttachmentFileSpec): object {
    const key = keyOf(chatId, file.id);
    const known = this.#stored.get(key);
    if (known && JSON.stringify(known.file) !== JSON.stringify(file)) {
      throw new WrongRequest("this id belongs to another file");
    }
    const { place } = known ?? {
      place: `workspaces/${summary.workspaceId}/attachments/${file.id}`,
    };
    const isThere = known?.attachment ?? this.#files.read(`${place}/upload`);
    const { url, headers } = isThere
      ? { url: undefined }
      : this.#files.upload(`${place}/upload`, file.size, file.sha256);
    this.#stored.set(key, { place, ...known, file });
    return { id: file.id, ...(url ? { upload: { url, headers } } : { ready: true }) };
  }

  commit(chatId: string, id: string): ChatAttachment {
    const stored = this.#stored.get(keyOf(chatId, id));
    if (!stored) throw new Refusal(404, "attachment_not_found");
    if (stored.attachment) return stored.attachment;
    const { name, size, mimeType } = stored.file;
    if (!this.#files.read(`${stored.place}/upload`)) {
      throw new Refusal(409, "attachment_incomplete");
    }
    this.#files.move(`${stored.place}/upload`, `${stored.place}/content`);
    const kind = mimeType.startsWith("image/") ? "image" : "file";
    stored.attachment = { id, name, path: `zundra-attachment:${id}`, kind, size };
    return stored.attachment;
  }

  /** For a message that names it. */
  committed(chatId: string, id: string): ChatAttachment {
    const key = keyOf(chatId, id);
    const found = this.#stored.get(key)?.attachment ?? this.#folders.get(key);
    if (!found) throw new Refusal(400, "attachment_not_found");
    return found;
  }

  describe(chatId: string, id: string): object {
    const { file, place } = this.#content(chatId, id);
    const { mimeType, size, sha256 } = file;
    return { mimeType, size, sha256, url: this.#files.download(`${place}/content`) };
  }

  read(chatId: string, id: string): Buffer {
    return this.#files.read(`${this.#content(chatId, id).place}/content`)!;
  }

  /** As a device gets it with a turn. */
  forDevice(chatId: string, id: string): object {
    const { name } = this.committed(chatId, id);
    return { name, ...this.describe(chatId, id) };
  }

  /** A chat that goes on from another one shows the same files. */
  copy(from: string, to: string): void {
    for (const all of [this.#stored, this.#folders] as Map<string, unknown>[]) {
      for (const [key, value] of all) {
        const [chatId, id] = key.split("/");
        if (chatId === from) all.set(keyOf(to, id!), value);
      }
    }
  }

  #content(chatId: string, id: string): Stored {
    const stored = this.#stored.get(keyOf(chatId, id));
    if (!stored?.attachment) throw new Refusal(404, "attachment_not_found");
    return stored;
  }

  planFolder(manifest: CasManifest): object {
    checkFolder(manifest);
    const uploads = this.#files.uploadObjects(objectsOf(manifest));
    return {
      revision: revisionOf(manifest),
      uploads: uploads.map(({ sha256, size, url, headers }) => ({ sha256, size, url, headers })),
    };
  }

  commitFolder(chatId: string, id: string, name: string, revision: string, manifest: CasManifest) {
    checkFolder(manifest);
    if (revision !== revisionOf(manifest)) throw new Refusal(409, "revision_conflict");
    const isThere = ({ sha256 }: { sha256: string }) => this.#files.readObject(sha256);
    if (!objectsOf(manifest).every(isThere)) throw new Refusal(409, "attachment_incomplete");
    const path = `zundra-attachment:${id}`;
    const attachment: ChatAttachment = { id, name, path, kind: "folder", size: 0 };
    this.#folders.set(keyOf(chatId, id), attachment);
    return attachment;
  }
}

const keyOf = (chatId: string, id: string) => `${chatId}/${id}`;

const revisionOf = (manifest: CasManifest) =>
  `rev_${sha256(Buffer.from(JSON.stringify(manifest))).slice(0, 32)}`;

function checkFolder(manifest: CasManifest): void {
  const isPlain = manifest.entries.every(({ tier }) => !"BES".includes(tier));
  const bytes = objectsOf(manifest).reduce((sum, { size }) => sum + size, 0);
  if (!isPlain || manifest.entries.length > 5000 || bytes > maximumFolderBytes) {
    throw new WrongRequest("a folder that is attached has at most 5,000 plain files of 100 MiB");
  }
}

const id = recordIdSchema;
const folder = { id, name: z.string(), manifest: casManifest };
const request = z.discriminatedUnion("action", [
  z.strictObject({ action: z.literal("plan"), file: AttachmentFileSpec }),
  z.strictObject({ action: z.literal("commit"), id }),
  z.strictObject({ action: z.literal("context-plan"), ...folder }),
  z.strictObject({ action: z.literal("context-commit"), revision: id, ...folder }),
  z.strictObject({ action: z.literal("relay"), transfer: z.looseObject({ transferId: id }) }),
]);

export const attachmentRoutes = [
  route("POST /v1/sessions/:chat/attachments", { body: request }, ({ account, ids, body }) => {
    const { attachments, bridges, chats } = account;
    const chat = chats.get(ids.chat);
    switch (body.action) {
      case "plan":
        return attachments.plan(chat, body.file);
      case "commit":
        return attachments.commit(ids.chat, body.id);
      case "context-plan":
        return attachments.planFolder(body.manifest);
      case "context-commit":
        return attachments.commitFolder(ids.chat, body.id, body.name, body.revision, body.manifest);
      default:
        return bridges.transfer(chat, body.transfer);
    }
  }),
  route("GET /v1/sessions/:chat/attachments/:id", {}, ({ account, ids }) =>
    account.attachments.describe(account.chats.get(ids.chat).id, ids.id),
  ),
];
