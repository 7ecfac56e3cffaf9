import { t } from "@zundra/localization/strings";
import type { FilePreview } from "@zundra/protocol/records/files";
import type { DesktopShell, ShellWindow } from "@zundra/shell/desktop-shell";
import { type FileAddress, FileAnswer } from "@zundra/shell/file-answer";
import { sendToWindowWhenReady, type OpenWindows } from "../open-windows.ts";
import type { ProgramLife } from "../program-life.ts";
import type { Chats } from "../workbench/chats/chats.ts";
import type { ChatStore } from "../workbench/chats/chat-store.ts";
import { largestAttachment } from "../workbench/files/attachments.ts";
import type { ChatFiles } from "../workbench/files/chat-files.ts";
import type { FileData, LocalPreview } from "../workbench/files/previews.ts";
import type { Handlers, HandlersOf } from "./handlers.ts";
import { withReadableImages } from "./pasted-images.ts";
import type { WindowDrafts } from "./window-drafts.ts";
import { WindowQueries } from "./window-queries.ts";

export interface FileOperationsOptions {
  shell: Pick<DesktopShell, "clipboard" | "images" | "dialogs" | "system">;
  life: Pick<ProgramLife, "quitting">;
  windows: OpenWindows;
  store: Pick<ChatStore, "open">;
  chats: Chats;
  files: ChatFiles;
  drafts: Pick<WindowDrafts, "attached">;
}

type FileChannel =
  | "chats:attach"
  | "chats:context-candidates"
  | "chats:context-reference"
  | "chats:image"
  | "chats:media"
  | "chats:read-file"
  | "chats:read-html-preview-link"
  | "chats:reveal";

const changed = "Attachment selection was cancelled because the account or application changed.";

/** What messages carry, and how pages show the files of a chat. */
export function fileOperations(
  options: FileOperationsOptions,
): Handlers<FileChannel> & HandlersOf<"chatDirectories"> {
  const { shell, life, windows, store, chats } = options;
  const { scope, attachments, references, previews } = options.files;
  const mentions = new WindowQueries(windows);
  /** A draft that can't be saved now keeps nobody from attaching. */
  const isInDraft: WindowDrafts["attached"] = (...attached) => {
    try {
      return options.drafts.attached(...attached);
    } catch (error) {
      console.error("Attachments were not saved with their draft:", error);
      return false;
    }
  };
  const chooseFolder = async (window: Parameters<typeof shell.dialogs.chooseFiles>[0]) => {
    const chosen = await shell.dialogs.chooseFiles(window, { folders: true });
    return chosen?.[0];
  };

  return {
    async "chats:attach"(page, chatId, given) {
      const { window } = page;
      const items = given
        ? await withReadableImages(given, { ...shell, readBlob: blobReader(window.window) })
        : await shell.dialogs.chooseFiles(window.window, { title: "Attach files", several: true });
      page.checkAccount(changed);
      if (life.quitting) throw new Error(changed);
      if (!items?.length) return [];
      const attached = await attachments.attach(chatId, items);
      if (!isInDraft(window, chatId, attached)) {
        sendToWindowWhenReady(
          window,
          "lifecycle:error",
          "Draft not saved yet. Retrying automatically.",
        );
      }
      return attached;
    },
    "chats:context-candidates": ({ window }, query) =>
      mentions.run(window, (signal) => references.contextCandidates(query, signal)),
    "chats:context-reference": (_page, chatId, candidate, reference) =>
      references.contextReference(chatId, candidate, reference),
    "chats:image": async (_page, chatId, path, readId) =>
      addressOf(await previews.image(chatId, path, readId)),
    "chats:media": async (_page, chatId, path) =>
      addressOf(await previews.media(chatId, path), "blob"),
    "chats:read-file": async (_page, chatId, path, how) =>
      asPreview(await previews.readFilePreview(chatId, path, how ?? {})),
    async "chats:read-html-preview-link"(_page, chatId, sourcePath, link) {
      const preview = await previews.readHtmlPreviewLink(chatId, sourcePath, link);
      return { ...asPreview(preview), fragment: preview.fragment };
    },
    async "chats:reveal"(_page, chatId, path) {
      await store.open(chatId);
      shell.system.revealFile(scope.file(chatId, path));
      return true as const;
    },
    async "chat-directories:add"(page, chatId, given) {
      const folder = given ?? (await chooseFolder(page.window.window));
      page.checkAccount();
      return folder ? chats.addDirectory(chatId, folder) : store.open(chatId);
    },
    "chat-directories:remove": (_page, chatId, folder) => chats.removeDirectory(chatId, folder),
  };
}

const blobReader =
  ({ contents }: ShellWindow) =>
  (address: string) =>
    contents.readBlob(address, largestAttachment).catch((cause: unknown) => {
      throw new Error(t("error.attachmentTooLarge"), { cause });
    });

/** The page's end of the line writes the address, which to the page is a text like any other. */
const addressOf = ({ bytes, type }: FileData, address?: FileAddress) =>
  new FileAnswer(bytes, type, address) as unknown as string;

function asPreview({ data, ...preview }: LocalPreview): FilePreview {
  return { ...preview, ...(data && { dataUrl: addressOf(data) }) } as FilePreview;
}
