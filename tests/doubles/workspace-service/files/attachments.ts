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
  chatId: string;
  file: AttachmentFileSpec;
  /** Known once everything is there. */
  attachment?: ChatAttachment;
}

const maximumFolderBytes = 100 * 1024 * 1024;

/** What users have attached to an account's chats. */
export class Attachments {
  readonly #stored = new Map<string, Stored>();
  readonly #folders = new Map<string, { chatId: string; attachment: ChatAttachment }>();
  readonly #files: AccountFiles;
  readonly #isFull: () => boolean;

  constructor(files: AccountFiles, isFull: () => boolean) {
    this.#files = files;
    this.#isFull = isFull;
  }

  plan(chatId: string, workspaceId: string, file: AttachmentFileSpec): object {
    const known = this.#stored.get(file.id);
    if (known && JSON.stringify(known.file) !== JSON.stringify(file)) {
      throw new WrongRequest("this id belongs to another file");
    }
    if (this.#isFull()) throw new Refusal(413, "storage_quota_exceeded");
    this.#stored.set(file.id, { ...known, chatId, file });
    const isThere = known?.attachment ?? this.#files.read(place(workspaceId, file.id, "upload"));
    if (isThere) return { id: file.id, ready: true };
    const path = place(workspaceId, file.id, "upload");
    const { url, headers } = this.#files.upload(path, file.size, file.sha256);
    return { id: file.id, upload: { url, headers } };
  }

  commit(chatId: string, workspaceId: string, id: string): ChatAttachment {
    const stored = this.#stored.get(id);
    if (stored?.chatId !== chatId) throw new Refusal(404, "attachment_not_found");
    if (stored.attachment) return stored.attachment;
    const { name, size, mimeType } = stored.file;
    const bytes = this.#files.read(place(workspaceId, id, "upload"));
    if (!bytes) throw new Refusal(409, "attachment_incomplete");
    this.#files.move(place(workspaceId, id, "upload"), place(workspaceId, id, "content"));
    const kind = mimeType.startsWith("image/") ? "image" : "file";
    stored.attachment = { id, name, path: `zundra-attachment:${id}`, kind, size };
    return stored.attachment;
  }

  /** For a message that names it. */
  committed(chatId: string, id: string): ChatAttachment {
    const file = this.#stored.get(id);
    const found = file?.attachment ? file : this.#folders.get(id);
    if (found?.chatId !== chatId) throw new Refusal(400, "attachment_not_found");
    return found.attachment!;
  }

  describe(chatId: string, workspaceId: string, id: string): object {
    const stored = this.#stored.get(id);
    if (stored?.chatId !== chatId || !stored.attachment)
      throw new Refusal(404, "attachment_not_found");
    const { mimeType, size, sha256 } = stored.file;
    return { mimeType, size, sha256, url: this.#files.download(place(workspaceId, id, "content")) };
  }

  read({ id: chatId, summary }: Chat, id: string): Buffer {
    this.committed(chatId, id);
    const bytes = this.#files.read(place(summary.workspaceId, id, "content"));
    if (!bytes) throw new Refusal(404, "attachment_not_found");
    return bytes;
  }

  /** As a device gets it with a turn. */
  forDevice({ id: chatId, summary }: Chat, id: string): object {
    const { name } = this.committed(chatId, id);
    return { name, ...this.describe(chatId, summary.workspaceId, id) };
  }

  planFolder(manifest: CasManifest): object {
    checkFolder(manifest);
    const missing = objectsOf(manifest).filter(({ sha256 }) => !this.#files.readObject(sha256));
    const uploads = missing.map(({ sha256, size }) => {
      const { url, headers } = this.#files.uploadObject(sha256, size);
      return { sha256, size, url, headers };
    });
    return { revision: revisionOf(manifest), uploads };
  }

  commitFolder(chatId: string, id: string, name: string, revision: string, manifest: CasManifest) {
    checkFolder(manifest);
    if (revision !== revisionOf(manifest)) throw new Refusal(409, "revision_conflict");
    const isThere = ({ sha256 }: { sha256: string }) => this.#files.readObject(sha256);
    if (!objectsOf(manifest).every(isThere)) throw new Refusal(409, "attachment_incomplete");
    const path = `zundra-attachment:${id}`;
    const attachment: ChatAttachment = { id, name, path, kind: "folder", size: 0 };
    this.#folders.set(id, { chatId, attachment });
    return attachment;
  }
}

const place = (workspaceId: string, id: string, object: "upload" | "content") =>
  `workspaces/${workspaceId}/attachments/${id}/${object}`;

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
    const { workspaceId } = chat.summary;
    switch (body.action) {
      case "plan":
        return attachments.plan(ids.chat, workspaceId, body.file);
      case "commit":
        return attachments.commit(ids.chat, workspaceId, body.id);
      case "context-plan":
        return attachments.planFolder(body.manifest);
      case "context-commit":
        return attachments.commitFolder(ids.chat, body.id, body.name, body.revision, body.manifest);
      default:
        return bridges.transfer(chat, body.transfer);
    }
  }),
  route("GET /v1/sessions/:chat/attachments/:id", {}, ({ account, ids }) => {
    const { workspaceId } = account.chats.get(ids.chat).summary;
    return account.attachments.describe(ids.chat, workspaceId, ids.id);
  }),
];
