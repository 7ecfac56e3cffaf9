import { lstat } from "node:fs/promises";
import { t } from "@zundra/localization/strings";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { rasterMime } from "@zundra/system/raster-mime";
import { attachFolderContext } from "../bridge/folder-context.ts";
import type { LocalBridge } from "../bridge/local-bridge.ts";
import { type CloudChat, readPlace } from "../cloud/files/cloud-chat.ts";
import { readCloudImage } from "../cloud/files/read-image.ts";
import { saveCloudFile } from "../cloud/files/save-cloud-file.ts";
import {
  uploadChosenAttachment,
  uploadClipboardAttachment,
} from "../cloud/files/upload-attachment.ts";
import type { Handlers } from "./handlers.ts";

export interface CloudFileOperationsOptions {
  shell: Pick<DesktopShell, "clipboard" | "dialogs" | "system">;
  /** A chat of an account in the cloud. */
  cloudChat: (uid: string, chatId: string) => CloudChat;
  /** The account's line to this computer's folders, if there is one. */
  bridgeOf: (uid: string) => LocalBridge | undefined;
  /** The same, made where there is none yet. */
  bridgeFor: (uid: string) => LocalBridge;
  /** The real path of a file that a chat of this computer may show; nothing for any other. */
  localFile: (chatId: string, file: string) => Promise<string | undefined>;
}

type CloudFileChannel =
  | "zundra:export-file"
  | "zundra:pick-attachments"
  | "zundra:pick-context-folder"
  | "zundra:upload-content"
  | "zundra:attachment-image";

/** Takes files into chats of the cloud, and out of them. */
export function cloudFileOperations(
  options: CloudFileOperationsOptions,
): Handlers<CloudFileChannel> {
  const { shell, cloudChat, bridgeOf, bridgeFor, localFile } = options;
  const { clipboard, dialogs, system } = shell;

  /** What gives files of this computer to the chat without a copy, where its own folder is here too. */
  async function localGrants(chat: CloudChat) {
    const { workspaceId, storageMode } = await readPlace(chat);
    const bridge = bridgeOf(chat.uid);
    const { mounts = [] } = (await bridge?.status()) ?? {};
    const mount = mounts.find((one) => one.workspaceId === workspaceId);
    const isHere = mount && (storageMode === "local" || mount.syncPolicy === "local");
    return bridge && isHere ? { grants: bridge.grants, workspaceId } : undefined;
  }

  async function attachFolder(chat: CloudChat, path: string): Promise<ChatAttachment> {
    const place = await readPlace(chat);
    return attachFolderContext(chat, place, bridgeFor(chat.uid), path);
  }

  return {
    async "zundra:pick-context-folder"({ window }, uid, chatId, requestedPath) {
      const chat = cloudChat(uid, chatId);
      await chat.token();
      const title = t("dialog.chooseFolder");
      const [path] = requestedPath
        ? [requestedPath]
        : ((await dialogs.chooseFiles(window.window, { title, folders: true })) ?? []);
      if (path === undefined) return [];
      await chat.token();
      return [await attachFolder(chat, path)];
    },
    async "zundra:export-file"({ window }, uid, chatId, file) {
      const chat = cloudChat(uid, chatId);
      await chat.token();
      const path = await localFile(chatId, file);
      if (path !== undefined) {
        system.revealFile(path);
        return { canceled: false, path };
      }
      return saveCloudFile(chat, file, {
        choose: (defaultPath) => dialogs.chooseSavePath(window.window, { defaultPath }),
        reveal: (saved) => system.revealFile(saved),
      });
    },
    async "zundra:pick-attachments"({ window }, uid, chatId, requestedPath) {
      const chat = cloudChat(uid, chatId);
      await chat.token();
      const chosen = requestedPath
        ? [requestedPath]
        : await dialogs.chooseFiles(window.window, { title: t("dialog.attach"), several: true });
      const local = await localGrants(chat);
      const attachments: ChatAttachment[] = [];
      for (const path of chosen ?? []) {
        await chat.token();
        const isFolder = (await lstat(path)).isDirectory();
        if (isFolder) attachments.push(await attachFolder(chat, path));
        else if (!local) attachments.push(await uploadChosenAttachment(chat, path));
        else attachments.push(local.grants.file(local.workspaceId, chatId, path));
      }
      return attachments;
    },
    async "zundra:upload-content"(_page, uid, chatId, content) {
      const chat = cloudChat(uid, chatId);
      await chat.token();
      const { name = "", mimeType, dataBase64 = "" } = await withCopiedImage(content, clipboard);
      const local = await localGrants(chat);
      if (!local) return uploadClipboardAttachment(chat, { name, mimeType, dataBase64 });
      await chat.token();
      return local.grants.content(local.workspaceId, chatId, { name, dataBase64 });
    },
    async "zundra:attachment-image"(_page, uid, chatId, reference) {
      const chat = cloudChat(uid, chatId);
      if (reference.startsWith("zundra-local-context:")) {
        const bytes = await bridgeOf(uid)
          ?.grants.read(chatId, reference)
          .then((read) => read.bytes)
          // It may be another device's.
          .catch(() => undefined);
        const type = bytes && rasterMime(bytes);
        if (type) return `data:${type};base64,${bytes.toString("base64")}`;
      }
      return readCloudImage(chat, reference);
    },
  };
}

type Content = Parameters<Handlers<"zundra:upload-content">["zundra:upload-content"]>[3];

async function withCopiedImage(
  content: Content,
  clipboard: Pick<DesktopShell["clipboard"], "readImage">,
): Promise<Content> {
  if (content.fromClipboard !== true || content.dataBase64) return content;
  const png = await clipboard.readImage();
  if (!png?.length) throw new Error("Clipboard image unavailable");
  const dataBase64 = Buffer.from(png).toString("base64");
  return { name: "clipboard.png", mimeType: "image/png", dataBase64 };
}
