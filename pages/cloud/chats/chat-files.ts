import type { AttachmentItem, ChatAttachment } from "@zundra/protocol/records/attachment";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import { sendBrowserFile } from "../attachments/send-browser-file.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";

type FileMembers = Pick<NonNullable<WorkspaceApi["chats"]>, "attach" | "attachFolder">;

/** Files that the user gives to a chat of the cloud. */
export function chatFiles({ host, account }: FacadeContext): FileMembers {
  const { pickAttachments, pickContextFolder, uploadContent } = host.workspaceCloud ?? {};
  if (!pickAttachments || !uploadContent) return {};

  const attachOne = async (
    { uid, client }: CloudAccount,
    chatId: string,
    item: AttachmentItem,
  ): Promise<ChatAttachment[]> => {
    if (typeof item === "string") return pickAttachments(uid, chatId, item);
    const { path, blobUrl, name = "", mimeType, dataBase64, fromClipboard } = item;
    if (path) return pickAttachments(uid, chatId, path);
    if (!blobUrl) {
      const content = {
        name,
        ...(mimeType && { mimeType }),
        ...(dataBase64 && { dataBase64 }),
        ...(fromClipboard && { fromClipboard }),
      };
      return [await uploadContent(uid, chatId, content)];
    }
    const blob = await (await fetch(blobUrl)).blob();
    const type = mimeType ?? blob.type;
    return [await sendBrowserFile(client, { chatId, name, blob, ...(type && { mimeType: type }) })];
  };

  return {
    async attach(chatId, items) {
      const from = account();
      await from.client.outbox.ensureCreated(chatId);
      if (!items) return pickAttachments(from.uid, chatId);
      const attached: ChatAttachment[] = [];
      for (const item of items) {
        from.ensureCurrent();
        attached.push(...(await attachOne(from, chatId, item)));
      }
      return attached;
    },
    ...(pickContextFolder && {
      async attachFolder(chatId) {
        const from = account();
        await from.client.outbox.ensureCreated(chatId);
        from.ensureCurrent();
        return pickContextFolder(from.uid, chatId);
      },
    }),
  };
}
