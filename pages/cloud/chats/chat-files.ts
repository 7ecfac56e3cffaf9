import type { AttachmentItem, ChatAttachment } from "@zundra/protocol/records/attachment";
import { forUser } from "@zundra/protocol/user-error";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import { directoryFiles, type FolderEntry } from "../attachments/folder-entries.ts";
import {
  pickBrowserFiles,
  selectContextDirectory,
  selectContextFiles,
} from "../attachments/pick-files.ts";
import { relayLocalAttachment, relayLocalFolder } from "../attachments/relay-file.ts";
import { sendBrowserFile } from "../attachments/send-browser-file.ts";
import { fromBase64 } from "../bytes.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";

type FileMembers = Pick<Required<NonNullable<WorkspaceApi["chats"]>>, "attach" | "attachFolder">;

interface Folder {
  name: string;
  entries: AsyncIterable<FolderEntry>;
}

const folderOf = (handle: FileSystemDirectoryHandle): Folder => ({
  name: handle.name,
  entries: directoryFiles(handle),
});

const anyType = "application/octet-stream";

/** What this page has itself goes to the cloud, or to the device on which the chat lives. */
const sendFile = async (
  { client }: CloudAccount,
  chatId: string,
  file: { name: string; blob: Blob; mimeType?: string },
): Promise<ChatAttachment> => {
  const { chat } = await client.documents.get(chatId);
  return chat.storageMode === "local"
    ? relayLocalAttachment(client, { chatId, ...file })
    : sendBrowserFile(client, { chatId, ...file });
};

const sendFolder = async (
  { client }: CloudAccount,
  chatId: string,
  { name, entries }: Folder,
): Promise<ChatAttachment> => {
  const { chat } = await client.documents.get(chatId);
  if (chat.storageMode === "local") return relayLocalFolder(client, { chatId, name, entries });
  const { uploadBrowserContext } = await import("../attachments/upload-folder.ts");
  return uploadBrowserContext(client, chatId, name, entries);
};

/** Files that the user gives to a chat of the cloud. */
export function chatFiles({ host, account }: FacadeContext): FileMembers {
  const { pickAttachments, pickContextFolder, uploadContent } = host.workspaceCloud ?? {};

  const attachOne = async (
    from: CloudAccount,
    chatId: string,
    item: AttachmentItem,
  ): Promise<ChatAttachment[]> => {
    const { path, ...content } = typeof item === "string" ? { path: item } : item;
    if (path) {
      if (!pickAttachments) throw forUser("Choose a file from this device.");
      return pickAttachments(from.uid, chatId, path);
    }
    const { blobUrl, name = "attachment", mimeType, fromClipboard } = content;
    const directory = content.directory as FileSystemDirectoryHandle | undefined;
    if (directory) return [await sendFolder(from, chatId, folderOf(directory))];
    if (blobUrl) {
      const blob = await (await fetch(blobUrl)).blob();
      const type = mimeType ?? blob.type;
      return [await sendFile(from, chatId, { name, blob, ...(type && { mimeType: type }) })];
    }
    const dataBase64 = content.dataBase64?.replace(/^data:[^,]*,/, "");
    if (uploadContent) {
      return [
        await uploadContent(from.uid, chatId, {
          name,
          ...(mimeType && { mimeType }),
          ...(dataBase64 && { dataBase64 }),
          ...(fromClipboard && { fromClipboard }),
        }),
      ];
    }
    if (!dataBase64) throw new Error("Attachment contents unavailable");
    const blob = new Blob([fromBase64(dataBase64)]);
    return [await sendFile(from, chatId, { name, blob, mimeType: mimeType ?? anyType })];
  };

  return {
    async attach(chatId, items) {
      const from = account();
      // A browser lets its user choose only right after a click.
      const picked = items || pickAttachments ? [] : await pickBrowserFiles();
      await from.client.outbox.ensureCreated(chatId);
      if (!items && pickAttachments) return pickAttachments(from.uid, chatId);
      const attached: ChatAttachment[] = [];
      for (const file of picked) {
        const { name, type: mimeType } = file;
        from.ensureCurrent();
        attached.push(await sendFile(from, chatId, { name, mimeType, blob: file }));
      }
      for (const item of items ?? []) {
        from.ensureCurrent();
        attached.push(...(await attachOne(from, chatId, item)));
      }
      from.ensureCurrent();
      return attached;
    },

    async attachFolder(chatId) {
      const from = account();
      const picked = pickContextFolder ? undefined : await pickFolder();
      if (!pickContextFolder && !picked) return [];
      await from.client.outbox.ensureCreated(chatId);
      from.ensureCurrent();
      if (pickContextFolder) return pickContextFolder(from.uid, chatId);
      return picked ? [await sendFolder(from, chatId, picked)] : [];
    },
  };
}

async function pickFolder(): Promise<Folder | undefined> {
  if ("showDirectoryPicker" in globalThis) {
    const handle = await selectContextDirectory();
    return handle ? folderOf(handle) : undefined;
  }
  const files = await selectContextFiles();
  if (files.length === 0) return undefined;
  const [name = ""] = files[0]?.path.split("/") ?? [];
  async function* entries() {
    for (const entry of files) yield { ...entry, path: entry.path.slice(name.length + 1) };
  }
  return { name: name || "Reference", entries: entries() };
}
