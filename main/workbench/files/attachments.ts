import { randomUUID } from "node:crypto";
import { mkdirSync, realpathSync, statSync } from "node:fs";
import { copyFile, rm, stat, writeFile } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import {
  ATTACHMENT_MIME,
  attachmentExtension,
  ZUNDRA_INLINE_ATTACHMENT_BYTES,
} from "@zundra/protocol/attachment-types";
import { validateContextReference } from "@zundra/protocol/context-references";
import type { AttachmentItem, ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { UserError } from "@zundra/protocol/user-error";
import { isRecord } from "@zundra/protocol/values";
import { isWithin } from "../../files/inside.ts";
import type { ChatStore } from "../chats/chat-store.ts";
import type { RuntimeSkill } from "../contracts/runtime-contract.ts";
import { attachmentName } from "./attachment-names.ts";
import { type ChatScope } from "./chat-scope.ts";

export const largestAttachment = 40 * 1024 * 1024;

/** A file that has no path yet. */
export interface GivenData {
  name?: string;
  mimeType?: string;
  bytes: Uint8Array;
}

/** What shall be attached. */
export type GivenItem = AttachmentItem | GivenData;

export interface AttachmentsOptions {
  store: Pick<ChatStore, "open" | "get" | "changed" | "directory">;
  scope: ChatScope;
  skills: () => readonly RuntimeSkill[];
  /** The chat's agent must learn of a new folder. */
  forgetLoaded: (chatId: string) => void;
  /** Our own engine works on the chat. It takes pictures, documents and the like whole, with its message. */
  isOnEngine?: ((chat: ChatRecord) => boolean) | undefined;
}

/** The files, pictures and folders that messages carry. */
export class Attachments {
  readonly #options: AttachmentsOptions;

  constructor(options: AttachmentsOptions) {
    this.#options = options;
  }

  /** Copies files into the chat's own folder; a folder joins the chat where it lies. */
  async attach(chatId: string, items: readonly GivenItem[]): Promise<ChatAttachment[]> {
    const chat = await this.#options.store.open(chatId);
    const folder = this.folderOf(chatId);
    const attachments: ChatAttachment[] = [];
    for (const [index, item] of items.entries()) {
      const given = typeof item === "string" ? { path: item } : item;
      const isPath = isRecord(given) && "path" in given && given.path && !given.dataBase64;
      attachments.push(
        isPath
          ? await this.#attachPath(chat, folder, given.path as string, given.name)
          : await this.#attachData(chat, folder, given, index + 1),
      );
    }
    return attachments;
  }

  /** Made when it is first needed. */
  folderOf(chatId: string): string {
    const folder = join(this.#options.store.directory, chatId, "attachments");
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    return folder;
  }

  /** Fails with a sentence for the user when the chat may not use the attachment, or no longer. */
  readonly assertInputAttachment = (chat: ChatRecord, attachment: ChatAttachment): void => {
    const { path, kind, reference } = attachment;
    if (!reference) {
      this.#assertOwn(chat, path);
      return;
    }
    if (validateContextReference(reference).kind === "skill") this.#assertSkill(path);
    else this.#options.scope.file(chat.id, path, true);
    if (!isOfKind(path, kind)) throw new UserError("drafts.attachmentsUnavailable");
  };

  /** Whether a file of an open chat is still there, and may be used. */
  readonly isAvailable = (chatId: string, attachment: ChatAttachment): boolean => {
    try {
      this.assertInputAttachment(this.#options.store.get(chatId), attachment);
      return isOfKind(attachment.path, attachment.kind);
    } catch {
      return false;
    }
  };

  /** What a draft held, with what became of it since. */
  async restoreDraftAttachments(
    chatId: string,
    attachments: readonly ChatAttachment[],
  ): Promise<ChatAttachment[]> {
    const chat = await this.#options.store.open(chatId).catch(() => undefined);
    return attachments.map((attachment) => {
      try {
        if (!chat || !this.isAvailable(chatId, attachment)) throw new Error("It is gone.");
        const size = attachment.kind === "folder" ? 0 : statSync(attachment.path).size;
        return { ...attachment, size, unavailable: false };
      } catch {
        return { ...attachment, unavailable: true };
      }
    });
  }

  async #attachPath(
    chat: ChatRecord,
    folder: string,
    path: string,
    givenName: string | undefined,
  ): Promise<ChatAttachment> {
    const status = await stat(path);
    const id = randomUUID();
    if (status.isDirectory()) {
      const real = realpathSync(path);
      this.#join(chat, real);
      const name = attachmentName(givenName ?? real, 120) || "folder";
      return { id, name, path: real, size: 0, kind: "folder" };
    }
    if (!status.isFile() || status.size > largestAttachment) {
      throw new UserError("error.attachmentTooLarge");
    }
    this.#assertTakenWhole(chat, extname(path).toLowerCase(), status.size);
    const name = attachmentName(givenName ?? path, 120) || "attachment";
    const copy = join(folder, `${id}-${name}`);
    const size = await copyWhole(path, copy);
    return { id, name, path: copy, size, kind: isImageName(name) ? "image" : "file" };
  }

  async #attachData(
    chat: ChatRecord,
    folder: string,
    item: Exclude<GivenItem, string>,
    position: number,
  ): Promise<ChatAttachment> {
    const bytes = isRecord(item) ? bytesOf(item) : undefined;
    if (!bytes) throw new UserError("error.invalidPath");
    const { name: givenName = "", mimeType = "" } = item;
    if (bytes.length === 0 || bytes.length > largestAttachment) {
      throw new UserError("error.attachmentTooLarge");
    }
    const type = mimeType.toLowerCase();
    const isImage = type.startsWith("image/");
    const extension = attachmentExtension(type === "image/jpg" ? "image/jpeg" : type) ?? "";
    this.#assertTakenWhole(chat, extension, bytes.length);
    const wanted = attachmentName(givenName, 100);
    const isUnnamed = /^(?:image(?:\.(?:png|jpe?g|gif|webp))?)?$/i.test(wanted);
    const unnamed = `${isImage ? "pasted-image" : "attachment"}-${position}`;
    const name = isUnnamed
      ? unnamed + (extension || (isImage ? ".png" : ".bin"))
      : wanted + (extname(wanted) ? "" : extension);
    const id = randomUUID();
    const path = join(folder, `${id}-${name}`);
    await writeFile(path, bytes, { mode: 0o600, flag: "wx" });
    const kind = isImage || isImageName(name) ? "image" : "file";
    return { id, name, path, size: bytes.length, kind };
  }

  /** Else the message could never be sent. */
  #assertTakenWhole(chat: ChatRecord, extension: string, size: number): void {
    const isSmall = !(extension in ATTACHMENT_MIME) || size <= ZUNDRA_INLINE_ATTACHMENT_BYTES;
    if (isSmall || !this.#options.isOnEngine?.(chat)) return;
    throw new Error(
      "This file exceeds Zundra’s 24 MiB attachment limit. Split or compress it before attaching.",
    );
  }

  #join(chat: ChatRecord, folder: string): void {
    const { store, forgetLoaded } = this.#options;
    const roots = chat.inheritedAttachmentRoots ?? [];
    if (!roots.includes(folder)) chat.inheritedAttachmentRoots = [...roots, folder];
    forgetLoaded(chat.id);
    store.changed(chat, true, false, {});
  }

  #assertOwn(chat: ChatRecord, path: string): void {
    const own = join(this.#options.store.directory, chat.id, "attachments");
    const real = realpathSync(path);
    const roots = [own, ...(chat.inheritedAttachmentRoots ?? [])];
    if (!roots.some((root) => isInRoot(root, real))) throw new UserError("error.attachmentScope");
  }

  #assertSkill(path: string): void {
    const real = realpathSync(path);
    const isEnabled = this.#options
      .skills()
      .some((skill) => skill.enabled !== false && realSkillFile(skill.path) === real);
    if (!isEnabled) throw new UserError("drafts.attachmentsUnavailable");
  }
}

/** Gives the size. A file that is being written is copied again, and refused if it never rests. */
async function copyWhole(path: string, copy: string): Promise<number> {
  for (let trial = 1; trial <= 3; trial += 1) {
    const before = await stat(path);
    await copyFile(path, copy);
    const after = await stat(path);
    const isSame = before.size === after.size && before.mtimeMs === after.mtimeMs;
    if (isSame && after.size <= largestAttachment) return after.size;
  }
  await rm(copy, { force: true });
  throw new Error("This file is being changed. Attach it again once it is written.");
}

function bytesOf(item: Exclude<GivenItem, string>): Uint8Array | undefined {
  if ("bytes" in item) return item.bytes;
  const { dataBase64 } = item;
  if (typeof dataBase64 !== "string" || dataBase64 === "") return undefined;
  return Buffer.from(dataBase64.replace(/^data:[^,]*;base64,/i, ""), "base64");
}

const isImageName = (name: string) => /\.(?:png|jpe?g|gif|webp)$/i.test(name);

function isOfKind(path: string, kind: ChatAttachment["kind"]): boolean {
  const status = statSync(path);
  return kind === "folder" ? status.isDirectory() : status.isFile();
}

function isInRoot(root: string, path: string): boolean {
  try {
    return isWithin(realpathSync(root), path);
  } catch {
    return false;
  }
}

/** The file that tells what a skill is; nothing when it is gone. */
export function realSkillFile(path: string): string | undefined {
  try {
    return realpathSync(basename(path) === "SKILL.md" ? path : join(path, "SKILL.md"));
  } catch {
    return undefined;
  }
}
